/** After so many characters the library cuts the attributes of spans, if the user has told it to. */
export function getAttributeLengthLimit(): number {
  const names = ['OTEL_SPAN_ATTRIBUTE_VALUE_LENGTH_LIMIT', 'OTEL_ATTRIBUTE_VALUE_LENGTH_LIMIT'];
  const limits = names.map(name => Number(process.env[name])).filter(limit => limit > 0);
  return limits[0] ?? Number.POSITIVE_INFINITY;
}
