/*
 * Puts the operations of the settings on top of the connections: listing servers with their state,
 * signing in and out, and changing definitions. `restart` drops a connection and tries again with
 * what is stored by then; `login` and `setToken` end with it, so all three return an error text or
 * null. The one thing remembered here between calls is the browser sign-in now waiting, since each
 * of them listens on the same port.
 */
import { mcpInlineTokens } from '@lumivane/ai/mcp-tools';
import type { McpRow, ServerRecord } from '@lumivane/core/channels';
import { codedError } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import { type ConnectionPorts, createConnections, hasFailed } from './connections.ts';
import { describeDef } from './entries.ts';
import { McpAuth, presetClient, takesLogin, takesToken, waitForCode } from './oauth.ts';

/** How long a probing list waits for the slowest server. */
const PROBE_MS = 15_000;
/**
 * One to 4096 printable ASCII characters without a space, so a paste with a gap or a line break
 * inside is refused.
 */
const TOKEN = /^[!-~]{1,4096}$/;

interface ServicePorts extends ConnectionPorts {
  openInBrowser(address: string): Promise<void>;
}

/** The connections, and what the settings do with them. */
export function createConnectors(ports: ServicePorts) {
  const { definitions, logins, port } = ports;
  // The names taken out here stay internal; whatever remains in `calls` is spread unchanged into
  // the returned service.
  const { drop, connectWithin, stateOf, challengeOf, forgetChallenge, ...calls } = createConnections(ports);
  let loginWait: ReturnType<typeof waitForCode> | undefined;

  const cancelled = () => codedError('cancelled', tx('已取消登录'));
  const cancelLogin = () => loginWait?.cancel(cancelled());

  // Null means that there is no failure to report, which includes a name with no definition.
  async function restart(name: string): Promise<string | null> {
    forgetChallenge(name);
    await drop(name);
    const def = definitions.servers().get(name);
    const conn = def && (await connectWithin(name, def));
    return conn && hasFailed(conn) ? conn.error : null;
  }

  async function list(probe = false): Promise<McpRow[]> {
    // Awaited before any state is read, so the rows show what the probe found. Without it they
    // show the states as they stand.
    if (probe) await calls.mcpTools({ patience: PROBE_MS, retry: true });
    const servers = [...definitions.servers()];
    const off = definitions.disabled();
    // With a locked keychain the servers are still listed; those that need it say why they fail.
    const hasLogin = servers.some(([, { url }]) => url) ? await logins.snapshot().catch(() => undefined) : undefined;
    return servers.map(([name, def]) => {
      const enabled = !off.includes(name);
      const state = enabled ? stateOf(name) : undefined;
      const conn = state === 'connecting' ? undefined : state;
      // A failure leaves `tools` undefined and a connection leaves `failure` undefined. A server
      // that is off, connecting or without a state leaves both so, and its row has null for tools,
      // tokens and error.
      const [tools, failure] = conn && hasFailed(conn) ? [undefined, conn] : [conn?.tools];
      return {
        name,
        source: def.source,
        command: describeDef(def),
        enabled,
        connecting: state === 'connecting',
        tools: tools?.map((tool) => tool.name) ?? null,
        tokens: tools ? mcpInlineTokens(tools) : null,
        error: failure?.error ?? null,
        needsAuth: Boolean(failure?.needsAuth || challengeOf(name, def)),
        loggedIn: Boolean(def.url && hasLogin?.(name, def.url)),
        signIn: [...(takesToken(def) ? ['token' as const] : []), ...(takesLogin(def) ? ['browser' as const] : [])],
        connector: def.connector,
      };
    });
  }

  async function login(name: string): Promise<string | null> {
    const def = definitions.servers().get(name);
    if (!def?.url) throw new Error(tx('只有网络服务器（网址）需要登录'));
    if (!takesLogin(def)) throw new Error(tx('这个服务用访问令牌，不用浏览器登录'));
    const show = async ({ href }: URL) => {
      if (process.env.KQ_MCP_AUTH_FETCH) void fetch(href).catch(() => {});
      else await ports.openInBrowser(href);
    };
    const auth = new McpAuth({ logins, key: name, url: def.url, connector: def.connector, port, show });
    // The port is shared, so an earlier sign-in must give up its wait before this one listens.
    cancelLogin();
    const wait = waitForCode(port, auth.state());
    loginWait = wait;
    try {
      // The browser may answer quickly: the callback has to be listening before any page is shown.
      await wait.listening;
      // Such a server may also hold a pasted token in the same entry. Merging new tokens would
      // keep that old `bearer`, so the whole entry goes first.
      if (presetClient(def.connector)) await logins.forgetLogin(name);
      await drop(name);
      const { answerChallenge, signIn } = await import('./client.ts');
      const challenge = challengeOf(name, def);
      await (challenge ? answerChallenge(def.url, auth, wait.code, challenge) : signIn(def, auth, wait.code));
    } finally {
      // A later sign-in may have put its own wait here; clearing that would put it out of reach of
      // `cancelLogin`.
      if (loginWait === wait) loginWait = undefined;
      // Once there is an answer the wait ends by itself, after its page has reached the browser.
      if (!auth.pending) wait.cancel(cancelled());
    }
    return restart(name);
  }

  return {
    ...calls,
    list,
    restart,
    login,
    cancelLogin,

    async setToken(name: string, pasted: unknown): Promise<string | null> {
      const record = definitions.get(name);
      if (!record?.url || !takesToken(record)) throw new Error(tx('这个服务器不用访问令牌'));
      // Accepts a copied header value: ` Bearer abc ` becomes `abc`. Anything but a string becomes
      // empty and fails the test below.
      const bearer = typeof pasted === 'string' ? pasted.trim().replace(/^bearer +/i, '') : '';
      if (!TOKEN.test(bearer)) throw new Error(tx('令牌格式不对：请粘贴完整的一串，不要带空格'));
      await logins.merge(name, record.url, { bearer });
      return restart(name);
    },

    async logout(name: string): Promise<void> {
      await drop(name);
      await logins.forgetLogin(name);
    },

    async toggle(name: string, on: boolean): Promise<void> {
      definitions.toggle(name, on);
      if (!on) await drop(name);
    },

    async save(givenName: string, record: ServerRecord, oldName?: string): Promise<void> {
      const name = definitions.save(givenName, record, oldName);
      // Under the new name a connection could still run the previous record, and under the old
      // name it would outlive its definition.
      await Promise.all([drop(name), drop(oldName ?? name)]);
      // Sign-ins are stored by name, so a rename has to move them. If the address now has another
      // origin, the moved entry is not given out.
      if (oldName && oldName !== name && record.url) await logins.rename(oldName, name);
    },

    async remove(name: string): Promise<void> {
      // First, so that a keychain that refuses leaves no sign-in without its server.
      await logins.forgetLogin(name);
      definitions.remove(name);
      await drop(name);
    },

    async importJson(text: string, name?: string): Promise<string[]> {
      const names = definitions.importJson(text, name);
      // An imported name may already have a connection, made from the definition it had before.
      await Promise.all(names.map(drop));
      return names;
    },
  };
}

export type Connectors = ReturnType<typeof createConnectors>;
