/*
 * Builds chains from a file of test certificates, picked by subject, and compares the defect that
 * is told with the expected one. The second test feeds broken bytes to the DER reader and the
 * chain parser, which must answer with nothing instead of throwing.
 */
import { readFileSync } from 'node:fs';
import { locateCertificate } from '@tarn-code/testkit/network/startTlsServer';
import { expect, test } from 'vitest';
import { derElementAt, describeChainDefect, parseCertChain } from './certificates.ts';

const known = parseCertChain(readFileSync(locateCertificate('authorities.crt.pem')));

// "authority" allows 0 authorities below it. Right after the server it has none and passes; in the
// last row one stands between, and 1 > 0 fails.
test.each([
  ['server', undefined],
  ['server, authority', undefined],
  ['authority', 'its keyUsage permits none of'],
  ['server, no authority', 'CN=no authority may not sign'],
  ['server, signs no certificates', 'CN=signs no certificates may not sign'],
  ['server, says nothing', 'CN=says nothing may not sign'],
  ['server, of the first version', undefined],
  ['server, of the first version, authority', 'CN=authority allows at most 0 authorities'],
])('the chain %s: %s', (names, defect) => {
  const chain = names.split(', ').flatMap(name => known.find(it => it.subject === `CN=${name}`)!);
  if (defect === undefined) expect(describeChainDefect(chain)).toBeUndefined();
  else expect(describeChainDefect(chain)).toContain(defect);
});

test('a broken length leads nowhere, and a broken certificate is left out', () => {
  // In turn: a length without a stated size, one of five bytes where four are the most, and
  // content that should end at 5 in 3 bytes.
  expect(derElementAt(Uint8Array.of(0x30, 0x80, 0, 0), 0)).toBeUndefined();
  expect(derElementAt(Uint8Array.of(0x30, 0x85, 0, 0, 0, 0, 1, 0), 0)).toBeUndefined();
  expect(derElementAt(Uint8Array.of(0x30, 3, 0), 0)).toBeUndefined();
  const broken = '-----BEGIN CERTIFICATE-----\nAAAA\n-----END CERTIFICATE-----\n';
  expect(parseCertChain(Buffer.from(`${known[0]}${broken}`))).toHaveLength(1);
  // Raw DER has no PEM block, so the whole content is read as one certificate.
  expect(parseCertChain(known[0]?.raw ?? Buffer.of())).toHaveLength(1);
  expect(parseCertChain(Buffer.from('nothing'))).toEqual([]);
});
