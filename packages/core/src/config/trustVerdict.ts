/**
 * Whatever lets a project start a program, or steer one, asks this first. An undecided folder
 * counts as a no: a fresh clone must not run anything before its user has said yes.
 */
export function mayRunProjectCode(trusted: boolean | undefined): trusted is true {
  return trusted === true;
}

export class TrustGateError extends Error {
  override readonly name = 'TrustGateError';

  constructor() {
    super('Cannot enable privileged approval modes in an untrusted folder.');
  }
}
