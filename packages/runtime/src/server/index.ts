export { serveEditor } from './editor.ts';
export { iconAddress, installAddress } from './installation.ts';
export { key } from './key.ts';
export { blankAddress, serverPort, socketPath, startServer, ticketFor } from './loopback.ts';
export { addresses, fromPageAddress, origins, toPageAddress } from './origins.ts';
export { contentType, openPages } from './pages.ts';
export { serveInner, serveScheme } from './schemes.ts';
