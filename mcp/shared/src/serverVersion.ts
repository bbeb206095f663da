declare const TARN_BUILD_VERSION: string | undefined;

/** That of `tarn`, which the build writes in. Sources that run as they are have none. */
export const SERVER_VERSION = typeof TARN_BUILD_VERSION === 'string' ? TARN_BUILD_VERSION : '0.0.0';
