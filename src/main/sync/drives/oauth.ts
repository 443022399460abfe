/*
 * Signs in to a cloud with OAuth's authorization code flow and PKCE, then keeps the access token
 * fresh. A login goes through pkce, cloudAuthUrl, parseCallback and cloudExchange in that order,
 * and the verifier and state made at the start have to be kept until the callback is handled. With
 * a refresh token from an earlier login, cloudRemote is the way in. Both ways end in a TokenHolder
 * passed to the cloud's make, so a remote asks it for tokens and need not know how they are
 * renewed.
 */
import { createHash, randomBytes } from 'node:crypto';
import { parseJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { type CloudRemote, StatusError, type WebReply, type WebRequest } from '@lumivane/core/sync';

export interface OAuthClient {
  clientId: string;
  clientSecret?: string;
}

export interface CloudSpec {
  name: string;
  redirect: string;
  authUrl: string;
  /** What makes this cloud hand out a refresh token. */
  authParams?: Record<string, string>;
  tokenUrl: string;
  scope?: string;
  needsSecret?: boolean;
  /** For a build that is registered with the cloud. */
  builtin?: OAuthClient;
  make(request: WebRequest, auth: TokenHolder, folder: string): CloudRemote;
}

interface TokenReply {
  access_token: string;
  expires_in?: number;
  refresh_token?: string;
  refresh_token_expires_in?: number;
}

/**
 * A token counts as spent this many milliseconds early, so that it does not run out on its way:
 * one that lasts 3600 seconds is handed out for 3540.
 */
const EXPIRY_MARGIN = 60_000;

export const textOf = ({ body }: WebReply): string => new TextDecoder().decode(body);

/** Empty for a body that is no JSON object. */
export const jsonOf = <Shape>(reply: WebReply): Partial<Shape> => Object(parseJson(textOf(reply)));

export const expiredError = (name: string) =>
  new StatusError(tx('{name} 授权失效了，请在设置里重新连接', { name }), 401);

export function pkce() {
  // 48 bytes become 64 characters without padding, within the 43 to 128 that PKCE allows.
  const verifier = randomBytes(48).toString('base64url');
  // The hash is taken over the verifier's text, not its raw bytes, since the text is what the
  // cloud receives and hashes to compare.
  const challenge = createHash('sha256').update(verifier).digest('base64url');
  return { verifier, challenge, state: randomBytes(18).toString('base64url') };
}

export function cloudAuthUrl(spec: CloudSpec, { clientId }: OAuthClient, pair: ReturnType<typeof pkce>): string {
  const query = new URLSearchParams({
    client_id: clientId,
    response_type: 'code',
    redirect_uri: spec.redirect,
    code_challenge: pair.challenge,
    code_challenge_method: 'S256',
    state: pair.state,
    ...(spec.scope && { scope: spec.scope }),
    ...spec.authParams,
  });
  return `${spec.authUrl}?${query}`;
}

export function parseCallback({ searchParams: query }: URL, state: string): { code: string } | { error: string } {
  // Comes before any look at the error, so that a page from another login can't end this one with
  // its own outcome.
  if (query.get('state') !== state) return { error: tx('这个页面不属于正在进行的那次授权，请回到 Lumivane 再试') };
  if (query.get('error') === 'access_denied') return { error: tx('没有同意授权') };
  const code = query.get('code');
  return code ? { code } : { error: query.get('error_description') || query.get('error') || tx('没有完成授权') };
}

export async function postTokenForm(
  request: WebRequest,
  url: string,
  name: string,
  form: Record<string, string>,
): Promise<TokenReply> {
  const headers = { 'Content-Type': 'application/x-www-form-urlencoded', Accept: 'application/json' };
  const reply = await request({ method: 'POST', url, headers, body: String(new URLSearchParams(form)) });
  const json = jsonOf<TokenReply & { error: string; error_description: string }>(reply);
  if (reply.status === 200 && json.access_token) return json as TokenReply;
  const reason = String(json.error_description || json.error || `HTTP ${reply.status}`);
  // The description takes the place of the code in `reason`, so both are searched. A match means
  // that the authorization itself is over, and becomes a 401 whatever the status was.
  if (/invalid_grant|revoked|expired|AADSTS70000|AADSTS700082/i.test(`${json.error} ${reason}`))
    throw expiredError(name);
  // Keeps the first line up to any trace details, at most 200 characters.
  const v1 = reason
    .split(/[\r\n]|Trace ID:/)[0]!
    .trimEnd()
    .slice(0, 200);
  throw new StatusError(tx('{name} 登录失败：{v1}', { name, v1 }), reply.status >= 500 ? 503 : reply.status);
}

/** One authorization at one cloud. */
export interface Grant {
  request: WebRequest;
  spec: CloudSpec;
  client: OAuthClient;
  /**
   * Called when a renewal brings a different refresh token. It has to be kept in place of the old
   * one, which the cloud may no longer accept.
   */
  onRotate(refreshToken: string): void;
}

const askForTokens = ({ request, spec, client }: Grant, form: Record<string, string>) =>
  postTokenForm(request, spec.tokenUrl, spec.name, {
    ...form,
    client_id: client.clientId,
    ...(client.clientSecret && { client_secret: client.clientSecret }),
    ...(spec.scope && { scope: spec.scope }),
  });

/** Turns the long-term authorization into access tokens, with one request for all who ask at the same time. */
export class TokenHolder {
  refreshToken: string;
  private readonly grant: Grant;
  private access = '';
  private exp = 0;
  private pending: Promise<string> | undefined;

  constructor(grant: Grant, refreshToken: string) {
    this.grant = grant;
    this.refreshToken = refreshToken;
  }

  /**
   * A reply without `expires_in` passes undefined, which the default turns into an hour.
   */
  seed(access: string, seconds = 3600): void {
    this.access = access;
    this.exp = Date.now() + seconds * 1000;
  }

  /**
   * With `force` the kept token is passed over even if its time is not up, but a renewal already
   * under way is still joined.
   */
  async token(force = false): Promise<string> {
    if (!force && this.access && Date.now() < this.exp - EXPIRY_MARGIN) return this.access;
    // Nothing is awaited between the test and the assignment, so two callers can't both start a
    // renewal. It is cleared after a failure too, or every later call would get the same
    // rejection.
    this.pending ??= this.refresh().finally(() => {
      this.pending = undefined;
    });
    return this.pending;
  }

  private async refresh(): Promise<string> {
    const reply = await askForTokens(this.grant, { grant_type: 'refresh_token', refresh_token: this.refreshToken });
    this.seed(reply.access_token, reply.expires_in);
    if (reply.refresh_token && reply.refresh_token !== this.refreshToken) {
      this.refreshToken = reply.refresh_token;
      this.grant.onRotate(reply.refresh_token);
    }
    return this.access;
  }
}

export const cloudRemote = (grant: Grant, refreshToken: string, folder: string): CloudRemote =>
  grant.spec.make(grant.request, new TokenHolder(grant, refreshToken), folder);

export async function cloudExchange(grant: Grant, code: string, verifier: string, folder: string) {
  const { request, spec } = grant;
  const form = { grant_type: 'authorization_code', code, code_verifier: verifier, redirect_uri: spec.redirect };
  const reply = await askForTokens(grant, form);
  if (!reply.refresh_token)
    throw new Error(tx('{name} 没有给长期授权（refresh token），请重新连接', { name: spec.name }));
  const auth = new TokenHolder(grant, reply.refresh_token);
  // Spares the account request below a renewal.
  auth.seed(reply.access_token, reply.expires_in);
  const remote = spec.make(request, auth, folder);
  const account = await remote.account();
  const lifetime = reply.refresh_token_expires_in;
  const refreshExpiresAt = lifetime ? Date.now() + lifetime * 1000 : undefined;
  // Read from the holder and not from the reply, because a renewal during the account request may
  // have replaced it.
  return { refreshToken: auth.refreshToken, remote, account, refreshExpiresAt };
}
