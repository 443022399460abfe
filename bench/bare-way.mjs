// The least between an MCP client and a page, without any check. `hub SOCKET` stands for the application: it prints the
// address for its page, and a word when that is open. `relay SOCKET` stands for the command that the client starts.
import { createServer } from 'node:http';
import { connect, createServer as listen } from 'node:net';
import { createInterface } from 'node:readline';
import { WebSocketServer } from 'ws';

const [role, socketPath] = process.argv.slice(2);
const onLine = (input, hear) => createInterface({ input }).on('line', (line) => hear(JSON.parse(line)));
const line = (message) => `${JSON.stringify(message)}\n`;

/** Runs in the page. */
function answerAll() {
  const socket = new WebSocket(`ws://${location.host}`);
  socket.onmessage = ({ data }) => {
    const { id } = JSON.parse(data);
    socket.send(JSON.stringify({ id, result: { content: [{ type: 'text', text: 'x'.repeat(900) }] } }));
  };
}

function runHub() {
  const waiting = new Map();
  let page;
  const server = createServer((_, response) => {
    response.writeHead(200, { 'content-type': 'text/html' }).end(`<script>(${answerAll})()</script>`);
  });
  new WebSocketServer({ server, perMessageDeflate: false }).on('connection', (socket) => {
    page = socket;
    console.log('open');
    socket.on('message', (data) => {
      const message = JSON.parse(String(data));
      waiting.get(message.id)(message);
      waiting.delete(message.id);
    });
  });
  listen((client) =>
    onLine(client, (message) => {
      waiting.set(message.id, (answer) => client.write(line(answer)));
      page.send(JSON.stringify(message));
    }),
  ).listen(socketPath, () =>
    server.listen(0, '127.0.0.1', () => console.log(`http://127.0.0.1:${server.address().port}/`)),
  );
}

function runRelay() {
  const hub = connect(socketPath);
  const send = (message) => process.stdout.write(line({ jsonrpc: '2.0', ...message }));
  onLine(hub, send);
  onLine(process.stdin, ({ id, method, params }) => {
    const { protocolVersion } = params ?? {};
    const serverInfo = { name: 'bare', version: '1' };
    if (method === 'initialize') send({ id, result: { protocolVersion, capabilities: { tools: {} }, serverInfo } });
    else if (method === 'tools/call') hub.write(line({ id, args: params.arguments }));
  }).on('close', () => process.exit());
}

if (role === 'hub') runHub();
else runRelay();
