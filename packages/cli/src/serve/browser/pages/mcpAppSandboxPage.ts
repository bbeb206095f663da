/**
 * Stands between the page that shows an app of a tool server and the app. The app runs in an inner frame
 * without an origin: it can read neither this page nor the one around it, and the daemon refuses it. Only a page
 * from this machine may give the app and talk to it.
 */
export const MCP_APP_SANDBOX_PAGE = `<!doctype html>
<html lang="en">
<meta charset="utf-8">
<meta name="color-scheme" content="light dark">
<title>App</title>
<style>
  html, body { margin: 0; height: 100% }
  iframe { display: block; border: 0; width: 100%; height: 100% }
</style>
<body>
<script>
(() => {
  const outer = window.parent;
  if (outer === window) return;
  const LOOPBACK = /^https?:\\/\\/(?:localhost|127(?:\\.\\d{1,3}){3}|\\[::1\\])(?::\\d+)?$/;
  let host;
  let frame;
  const show = html => {
    if (frame) frame.remove();
    frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts allow-forms');
    frame.srcdoc = html;
    document.body.append(frame);
  };
  window.addEventListener('message', ({ source, origin, data }) => {
    if (source === outer && LOOPBACK.test(origin)) {
      host = origin;
      if (data && data.method === 'ui/notifications/sandbox-resource-ready') {
        show(String((data.params && data.params.html) || ''));
      } else if (frame) frame.contentWindow.postMessage(data, '*');
    } else if (frame && source === frame.contentWindow && host) outer.postMessage(data, host);
  });
  const method = 'ui/notifications/sandbox-proxy-ready';
  outer.postMessage({ jsonrpc: '2.0', method, params: {} }, '*');
})();
</script>
</body>
</html>
`;
