// MCP servers for tests, made of the official library's server side.
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type IncomingHttpHeaders, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { fileURLToPath } from 'node:url';
import { InvalidGrantError, InvalidTokenError } from '@modelcontextprotocol/sdk/server/auth/errors.js';
import { requireBearerAuth } from '@modelcontextprotocol/sdk/server/auth/middleware/bearerAuth.js';
import type { OAuthServerProvider } from '@modelcontextprotocol/sdk/server/auth/provider.js';
import { mcpAuthRouter } from '@modelcontextprotocol/sdk/server/auth/router.js';
import { createMcpExpressApp } from '@modelcontextprotocol/sdk/server/express.js';
import { Server } from '@modelcontextprotocol/sdk/server/index.js';
import { StreamableHTTPServerTransport } from '@modelcontextprotocol/sdk/server/streamableHttp.js';
import type { OAuthClientInformationFull } from '@modelcontextprotocol/sdk/shared/auth.js';
import { CallToolRequestSchema, ListToolsRequestSchema } from '@modelcontextprotocol/sdk/types.js';
import { currentScope } from './scope.ts';

/** The protocol's reference server, as an entry of `mcpServers`. */
export const everything = {
  command: process.execPath,
  args: [fileURLToPath(import.meta.resolve('@modelcontextprotocol/server-everything/dist/index.js'))],
};

/**
 * The name of a tool is its key in the record given to `startMcpServer`. Each of its `fields` is
 * listed with an empty schema, so values of any type fit, and none is marked as required.
 */
export interface FakeTool {
  /** The names of its arguments. */
  fields?: string[];
  /** On a guarded server, what a sign-in must have asked for. */
  scope?: string;
  /** What is no text is answered as JSON; what it throws, as an error result. */
  run(args: Record<string, string>): unknown;
}

/**
 * Keeps a whole sign-in in memory: `authorize` hands out a code at once, and the code and later
 * the refresh token are exchanged for new tokens through `issue`. The three collections belong to
 * the caller, who reads them and may change them while the server runs.
 */
function authorization(accessTokens: Set<string>, grants: string[], granted: Set<string>): OAuthServerProvider {
  const clients = new Map<string, OAuthClientInformationFull>();
  const challenges = new Map<string, string>();
  const refreshTokens = new Set<string>();
  // Every exchange gives a new pair and leaves its kind in `grants`, so a test can read the order
  // of events, such as register, code, refresh.
  function issue(grant: string) {
    const [access_token, refresh_token] = [randomUUID(), randomUUID()];
    grants.push(grant);
    accessTokens.add(access_token);
    refreshTokens.add(refresh_token);
    return { access_token, refresh_token, token_type: 'Bearer' };
  }
  return {
    clientsStore: {
      // An id that was never registered still gets a client, with a fixed secret and redirect
      // address. So a client that was configured with an id can sign in without registering first.
      getClient: (id) =>
        clients.get(id) ?? { client_id: id, client_secret: 'secret', redirect_uris: ['http://127.0.0.1/callback'] },
      registerClient(given) {
        const client = given as OAuthClientInformationFull;
        grants.push('register');
        clients.set(client.client_id, client);
        return client;
      },
    },
    async authorize(_client, { redirectUri, state = '', codeChallenge, scopes = [] }, response) {
      // Scopes are granted to the server as a whole and not to one token: the check in
      // `startMcpServer` looks in this same set.
      for (const scope of scopes) granted.add(scope);
      const code = randomUUID();
      // The library asks for the challenge by its code before the exchange, to compare it with the
      // verifier that the client then sends.
      challenges.set(code, codeChallenge);
      response.redirect(`${redirectUri}?${new URLSearchParams({ code, state })}`);
    },
    challengeForAuthorizationCode: async (_client, code) => challenges.get(code) ?? '',
    exchangeAuthorizationCode: async () => issue('code'),
    async exchangeRefreshToken(_client, token) {
      // `delete` is false for a token that is not in the set, so this one call both checks the
      // token and uses it up. A second refresh with the same token is refused.
      if (!refreshTokens.delete(token)) throw new InvalidGrantError('Used up');
      return issue('refresh');
    },
    async verifyAccessToken(token) {
      // Being in the set is all that makes a token valid. The expiry below is counted in seconds
      // and lies an hour ahead at each check, so a token never ends by time, only by being
      // removed.
      if (!accessTokens.has(token)) throw new InvalidTokenError('Unknown token');
      return { token, clientId: '', scopes: [], expiresAt: Date.now() / 1000 + 3600 };
    },
  };
}

/**
 * A server over streamable HTTP that lists one tool a page; with `guarded`, behind the library's OAuth router. `onCall` may
 * answer a call in its place, and then returns true.
 */
export async function startMcpServer(
  tools: Record<string, FakeTool>,
  { guarded = false, onCall }: { guarded?: boolean; onCall?(reply: ServerResponse): unknown } = {},
) {
  const app = createMcpExpressApp();
  const http = createServer(app).listen(0, '127.0.0.1');
  // Port 0 lets the system choose a free port, which `address()` can tell only once the server
  // listens.
  await once(http, 'listening');
  // `close` alone only stops new connections and would leave open event streams running, so those
  // are ended too.
  const stop = () => http.close().closeAllConnections();
  currentScope().resources.defer(stop);
  const origin = `http://127.0.0.1:${(http.address() as AddressInfo).port}`;
  const sessions = new Map<unknown, StreamableHTTPServerTransport>();
  const [accessTokens, grants, seen] = [new Set<string>(), [] as string[], [] as IncomingHttpHeaders[]];
  // Listens on the HTTP server itself and not on a route, so requests that the guard turns away
  // are recorded as well.
  http.on('request', ({ headers }) => seen.push(headers));

  // Each session has a protocol server of its own, because a server is connected to one transport
  // at a time. The tools are shared between sessions.
  async function newSession(): Promise<StreamableHTTPServerTransport> {
    const server = new Server({ name: 'fake', version: '1' }, { capabilities: { tools: {} } });
    const listed = Object.entries(tools).map(([name, { fields = [] }]) => ({
      name,
      inputSchema: { type: 'object' as const, properties: Object.fromEntries(fields.map((field) => [field, {}])) },
    }));
    server.setRequestHandler(ListToolsRequestSchema, ({ params }) => {
      // The cursor is the number of tools already listed. With three tools, no cursor gives the
      // first and the cursor "1"; cursor "2" gives the third and no further cursor, as 3 < 3 is
      // false.
      const next = Number(params?.cursor ?? 0) + 1;
      return { tools: listed.slice(next - 1, next), nextCursor: next < listed.length ? String(next) : undefined };
    });
    server.setRequestHandler(CallToolRequestSchema, async ({ params }) => {
      try {
        const answer = await tools[params.name]?.run(params.arguments as Record<string, string>);
        return { content: [{ type: 'text', text: typeof answer === 'string' ? answer : JSON.stringify(answer) }] };
      } catch (error) {
        // A tool that throws gives a result marked as an error, so the client sees a failed tool
        // and not a failed protocol request.
        return { content: [{ type: 'text', text: (error as Error).message }], isError: true };
      }
    });
    const transport: StreamableHTTPServerTransport = new StreamableHTTPServerTransport({
      sessionIdGenerator: randomUUID,
      // The session id exists only once the transport has handled the initialize request, so the
      // session is entered from this callback and not when it is made.
      onsessioninitialized: (id) => void sessions.set(id, transport),
    });
    await server.connect(transport);
    return transport;
  }

  // Express runs handlers in the order in which they were added. The sign-in routes come first, as
  // they must be reachable without a token; then the token check, then the scope check, and all of
  // them before the `/mcp` handler below.
  if (guarded) {
    const granted = new Set<string>();
    const provider = authorization(accessTokens, grants, granted);
    app.use(mcpAuthRouter({ provider, issuerUrl: new URL(origin), resourceServerUrl: new URL('/mcp', origin) }));
    app.use('/mcp', requireBearerAuth({ verifier: provider }));
    app.use(
      '/mcp',
      ({ body }: { body?: { params?: { name?: string } } }, response: ServerResponse, next: () => void) => {
        // Requests that name no tool, such as a listing, find no scope here and pass, as do tools
        // that ask for none.
        const scope = tools[body?.params?.name ?? '']?.scope;
        if (!scope || granted.has(scope)) return next();
        // Tells the client which scope to sign in for. Once `authorize` has added it to `granted`,
        // the same call goes through.
        response.writeHead(403, { 'www-authenticate': `Bearer error="insufficient_scope", scope="${scope}"` }).end();
      },
    );
  }
  app.all('/mcp', async (...[request, response]: Parameters<StreamableHTTPServerTransport['handleRequest']>) => {
    const id = request.headers['mcp-session-id'];
    // A request without an id gets a new session. An id that is not in the map, as after a
    // restart, gives no transport and ends in the 404 below.
    const transport = id ? sessions.get(id) : await newSession();
    if ((request as { body?: { method?: string } }).body?.method === 'tools/call' && onCall?.(response)) return;
    // The body is handed over because the app's JSON parser has already read the request's stream,
    // which cannot be read twice.
    if (transport) await transport.handleRequest(request, response, (request as { body?: unknown }).body);
    else response.writeHead(404).end('Session not found');
  });

  /** Clearing `sessions` is a restart; clearing `accessTokens` lets them expire. */
  return { url: `${origin}/mcp`, origin, app, sessions, accessTokens, grants, seen, stop };
}
