/** To whom a daemon can sign in with a code. The daemon offers exactly these. */
export const DEVICE_FLOW_PROVIDERS = ['tarn-oauth'] as const;
