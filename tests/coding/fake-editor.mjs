// Stands in for `code serve-web`: it trades its token for a cookie, shows a folder and talks over a socket.
import { readdirSync, readFileSync } from 'node:fs';
import { createServer } from 'node:http';
import { WebSocketServer } from 'ws';

const option = (name) => process.argv[process.argv.indexOf(name) + 1];
const token = readFileSync(option('--connection-token-file'), 'utf8');

const server = createServer((request, response) => {
  const { searchParams: query } = new URL(request.url, 'http://editor');
  if (query.get('tkn') === token) {
    query.delete('tkn');
    return response.writeHead(302, { Location: `/?${query}`, 'Set-Cookie': `tkn=${token}; SameSite=Lax` }).end();
  }
  if (!request.headers.cookie?.includes(token)) return response.writeHead(403).end('Forbidden.');
  response.writeHead(200, { 'Content-Type': 'text/html' }).end(`<head></head>
    <p>${readdirSync(query.get('folder'))} in ${/locale=([\w-]+)/.exec(request.headers.cookie)?.[1]}</p>
    <input><a href="https://example.org/help" target="_blank">Help</a>
    <script>new WebSocket('ws://' + location.host).onmessage = ({ data }) => document.body.append(data)</script>`);
}).listen(Number(option('--port')), option('--host'), () => console.log(`Web UI available at /?tkn=${token}`));
new WebSocketServer({ server }).on('connection', (socket) => socket.send('connected'));
