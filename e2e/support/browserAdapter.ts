/** A tool server that drives a browser by the DevTools protocol: `browserAdapter --wsEndpoint <address>`. */
import { Server } from '@modelcontextprotocol/server';
import { StdioServerTransport } from '@modelcontextprotocol/server/stdio';
import puppeteer from 'puppeteer-core';

/**
 * Only the last argument counts; the flag before it is not checked.
 */
const address = process.argv.at(-1) ?? '';
const server = new Server({ name: 'adapter', version: '1' }, { capabilities: { tools: {} } });
const inputSchema = { type: 'object', properties: { selector: { type: 'string' } } } as const;
server.setRequestHandler('tools/list', () => ({ tools: [{ name: 'click', inputSchema }] }));
server.setRequestHandler('tools/call', async ({ params }) => {
  // Each call makes its own connection, and the null viewport leaves the page at the size it has.
  const browser = await puppeteer.connect({ browserWSEndpoint: address, defaultViewport: null });
  try {
    const [page] = await browser.pages();
    await page?.click(String(params.arguments?.['selector']));
    // Read after the click, so the answer shows its effect: title "Shop" and first paragraph
    // "Sold" give "Shop: Sold".
    const text = `${await page?.title()}: ${await page?.$eval('p', ({ textContent }) => textContent)}`;
    return { content: [{ type: 'text', text }] };
  } finally {
    // Disconnecting leaves the browser running for the next call, where closing would end it.
    await browser.disconnect();
  }
});
await server.connect(new StdioServerTransport());
