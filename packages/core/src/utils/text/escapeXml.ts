/** For text between tags and in attributes. */
export function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, character => XML_ENTITIES[character] ?? character);
}

/** Between tags quotes mean nothing, and stay readable. */
export function escapeXmlText(text: string): string {
  return text.replace(/[&<>]/g, character => XML_ENTITIES[character] ?? character);
}

const XML_ENTITIES: Readonly<Record<string, string>> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};
