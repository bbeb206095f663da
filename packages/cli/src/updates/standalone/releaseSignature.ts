import { createPublicKey, verify } from 'node:crypto';

/**
 * The public half of the key that signs releases, in SubjectPublicKeyInfo form. The other half
 * decides what runs on the machines of all users: it never comes near this repository.
 */
const RELEASE_KEY = 'MCowBQYDK2VwAyEALfeAng5EkHTwSmuK76WcFTmC515qZQl2jDdhhaVv/6c=';

/** Fails unless the text was signed with the key of the releases. */
export function verifySignature(text: string, signature: string, publicKey = RELEASE_KEY): void {
  const bytes = Buffer.from(signature.trim(), 'base64');
  if (bytes.length !== SIGNATURE_BYTES) {
    throw new Error(
      `Invalid signature length: expected ${SIGNATURE_BYTES} bytes, got ${bytes.length}`,
    );
  }
  const key = createPublicKey({
    key: Buffer.from(publicKey, 'base64'),
    format: 'der',
    type: 'spki',
  });
  if (!verify(null, Buffer.from(text, 'utf8'), key, bytes)) {
    throw new Error('SHA256SUMS signature verification failed — possible tampering detected');
  }
}

const SIGNATURE_BYTES = 64;
