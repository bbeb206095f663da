/** Under this name the system appears in collected telemetry, and its own names begin with it. */
export const SERVICE_NAME = 'tarn-code';
