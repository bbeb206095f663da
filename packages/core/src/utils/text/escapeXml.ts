/** For text between tags and in attributes. */
export function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, character => XML_ENTITIES[character] ?? character);
}

/** Between tags quotes mean nothing, and stay readable. */
export function escapeXmlText(text: string): string {
  return text.replace(/[&<>]/g, character => XML_ENTITIES[character] ?? character);
}

/** Takes back what the functions above have done. */
export function unescapeXml(text: string): string {
  const characters = Object.entries(XML_ENTITIES);
  return text.replace(
    /&(?:amp|lt|gt|quot|apos);/g,
    entity => characters.find(([, escaped]) => escaped === entity)?.[0] ?? entity,
  );
}

const XML_ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};
