import { expect, test } from 'vitest';
import { normalizeImageGenerationBaseUrl, sanitizeProviderBaseUrl } from './providerUrl.ts';

test.each([
  ['https://user:secret@host.test/v1', 'https://host.test/v1'],
  ['https://user:se@cret@host.test/v1', 'https://host.test/v1'],
  ['https://user@host.test', 'https://host.test'],
  ['https:///user:secret@host.test/v1', 'https://host.test/v1'],
  // The parser rejects these: a slash or a blank in the password, a blank in the host.
  ['https://user:sec/ret@host.test/v1', 'https://host.test/v1'],
  ['https://user:secret@ho st.test/v1', 'https://ho st.test/v1'],
  ['https://ho st.test:8080/a@b', 'https://ho st.test:8080/a@b'],
  ['http://host.test:8080/team@work/v1', 'http://host.test:8080/team@work/v1'],
  ['http://host.test/v1?mail=a@b.test', 'http://host.test/v1?mail=a@b.test'],
  ['user:secret@host.test/v1', 'user:secret@host.test/v1'],
])('%s is shown as %s', (written, shown) => {
  expect(sanitizeProviderBaseUrl(written)).toBe(shown);
});

test.each([
  [' https://images.test/v1// ', 'https://images.test/v1'],
  ['http://images.test/v1', undefined],
  ['https://u:p@images.test/v1', undefined],
  ['https://images.test/v1?key=1', undefined],
  ['images.test', undefined],
  [undefined, undefined],
])('image endpoint %s is used as %s', (written, used) => {
  expect(normalizeImageGenerationBaseUrl(written)).toBe(used);
});
