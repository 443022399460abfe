import { randomUUID } from 'node:crypto';
import type { ServerRecord } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import type { OAuthClientProvider } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import { signInPage, waitForCallback } from '../sign-in-callback/index.ts';
import type { Logins } from './logins.ts';

/** Services that have a client registered for us know this address. */
export const PORT = 47681;
const WAIT_MS = 300_000;

/** For a service that registers no clients on request. */
interface PresetClient {
  client_id: string;
  client_secret?: string;
  scope?: string;
}

export function presetClient(connector: string | undefined): PresetClient | undefined {
  const { KQ_GITHUB_CLIENT_ID: id, KQ_GITHUB_CLIENT_SECRET: secret } = process.env;
  if (connector !== 'github' || !id) return undefined;
  const scope = 'repo read:org read:user user:email notifications gist project';
  return { client_id: id, ...(secret && { client_secret: secret }), scope };
}

export const takesToken = ({ url, auth, connector }: ServerRecord): boolean =>
  Boolean(url && (auth === 'token' || presetClient(connector)));

export const takesLogin = ({ url, auth, connector }: ServerRecord): boolean =>
  Boolean(url && (auth !== 'token' || presetClient(connector)));

interface AuthSetup {
  logins: Logins;
  key: string;
  url: string;
  connector?: string;
  port: number;
  /** Only a sign-in that the user started shows the service's page. */
  show?(address: URL): Promise<void>;
}

/** What the client library needs of us for one server's OAuth flow. */
export class McpAuth implements OAuthClientProvider {
  /** The page that the library asked to show: the server wants a sign-in. */
  pending?: URL;
  /** Keeps the library from renewing the stored tokens, which gives no new rights. */
  withoutTokens = false;
  readonly addClientAuthentication: OAuthClientProvider['addClientAuthentication'];
  readonly #setup: AuthSetup;
  readonly #preset?: PresetClient;
  readonly #state = randomUUID();
  /** A connection attempt beside the sign-in may register another client meanwhile. */
  #registered?: OAuthClientInformationMixed;

  constructor(setup: AuthSetup) {
    this.#setup = setup;
    this.#preset = presetClient(setup.connector);
    const { client_id, client_secret } = this.#preset ?? {};
    if (!client_id || !client_secret) return;
    this.addClientAuthentication = (_headers, form) => {
      form.set('client_id', client_id);
      form.set('client_secret', client_secret);
    };
  }

  #saved = () => this.#setup.logins.get(this.#setup.key, this.#setup.url);
  #merge = (fields: object) => this.#setup.logins.merge(this.#setup.key, this.#setup.url, fields);

  get redirectUrl(): string {
    return `http://127.0.0.1:${this.#setup.port}/callback`;
  }

  get clientMetadata() {
    return {
      client_name: 'Lumivane',
      redirect_uris: [this.redirectUrl],
      grant_types: ['authorization_code', 'refresh_token'],
      response_types: ['code'],
      token_endpoint_auth_method: this.#preset?.client_secret ? 'client_secret_post' : 'none',
      scope: this.#preset?.scope,
    };
  }

  state = (): string => this.#state;

  async clientInformation() {
    if (!this.#preset) return this.#registered ?? (await this.#saved()).client;
    const { scope: _, ...client } = this.#preset;
    return client;
  }

  async saveClientInformation(client: OAuthClientInformationMixed): Promise<void> {
    if (this.#preset) return;
    this.#registered = client;
    await this.#merge({ client });
  }

  tokens = async () => (this.withoutTokens ? undefined : (await this.#saved()).tokens);

  saveTokens = (tokens: OAuthTokens) =>
    this.#merge({ tokens, verifier: undefined, ...(this.#registered && { client: this.#registered }) });

  async redirectToAuthorization(address: URL): Promise<void> {
    if (address.protocol !== 'https:' && address.protocol !== 'http:') {
      throw new Error(tx('服务器给的登录地址不是网址：{url}', { url: address.href.split('?')[0] ?? '' }));
    }
    if (this.#preset?.scope) address.searchParams.set('scope', this.#preset.scope);
    await this.#setup.show?.(address);
    this.pending = address;
  }

  /** That of a flow which nobody will finish must not replace that of a waiting sign-in. */
  async saveCodeVerifier(verifier: string): Promise<void> {
    if (this.#setup.show) await this.#merge({ verifier });
  }

  async codeVerifier(): Promise<string> {
    const { verifier } = await this.#saved();
    if (!verifier) throw new Error('no code verifier');
    return verifier;
  }

  async invalidateCredentials(what: 'all' | 'client' | 'tokens' | 'verifier' | 'discovery'): Promise<void> {
    if (what === 'all' || what === 'client') this.#registered = undefined;
    if (what === 'all') await this.#setup.logins.forgetLogin(this.#setup.key);
    else if (what !== 'discovery') await this.#merge({ [what]: undefined });
  }
}

/** Any web page can call the loopback address; only the answer that carries `state` counts. */
export function waitForCode(port: number, state: string) {
  const page = (text: string) => signInPage({ title: 'Lumivane', text });
  return waitForCallback({
    port,
    hosts: ['127.0.0.1'],
    path: '/callback',
    timeout: WAIT_MS,
    timedOut: tx('等太久了，登录没有完成'),
    answer({ searchParams: query }) {
      if (query.get('state') !== state) return { page: page(tx('这不是正在等待的那次登录。请回到 Lumivane 再试。')) };
      const code = query.get('code');
      if (code) return { code, page: page(tx('已登录，可以关掉这个页面，回到 Lumivane。')) };
      const e = query.get('error_description') || query.get('error') || '';
      return { error: e || tx('登录没有完成'), page: page(tx('登录没有完成：{e}', { e })) };
    },
  });
}
