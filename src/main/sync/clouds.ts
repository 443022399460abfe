/*
 * Signs the user in to a cloud drive through the browser and hands out the remote that works with
 * the stored authorization. `connect` settles which client to use, waits on a local port for the
 * redirect, exchanges the code for tokens and stores them; `remote` later builds on that token, or
 * returns the cached object. The cache, the one sign-in that may be waiting and a counter of
 * completed sign-ins are shared by all clouds.
 */
import { CLOUD_PORT, type CloudId } from '@lumivane/core/channels';
import { codedError } from '@lumivane/core/failures';
import { tx } from '@lumivane/core/i18n';
import type { CloudRemote } from '@lumivane/core/sync';
import { signInPage, waitForCallback } from '../sign-in-callback/index.ts';
import type { CloudAccess, CloudHost } from './cloud-access.ts';
import {
  cloudAuthUrl,
  cloudExchange,
  cloudRemote,
  type Grant,
  type OAuthClient,
  parseCallback,
  pkce,
} from './drives/oauth.ts';
import { CLOUDS } from './drives/table.ts';
import { clientSecretFile, tokenFile } from './secrets.ts';

const SIGN_IN_TIME = 600_000;

const callbackPage = (ok: boolean, text: string): string => {
  const title = ok ? tx('已授权') : tx('没有完成授权');
  return signInPage({ title, heading: title, text });
};

/** From the environment, else the build's own. */
function builtinClient(id: CloudId): OAuthClient | undefined {
  // For `gdrive` and `ID` this reads `KQ_GDRIVE_CLIENT_ID`, at each call anew. A secret in the
  // environment counts only together with an id there.
  const variable = (name: string) => process.env[`KQ_${id.toUpperCase()}_CLIENT_${name}`];
  const clientId = variable('ID');
  return clientId ? { clientId, clientSecret: variable('SECRET') } : CLOUDS[id].builtin;
}

/** Signs in to the cloud drives, and keeps the remote of the current authorization. */
export function createClouds(
  { settings, secrets, request, changed }: CloudHost,
  openInBrowser: (address: string) => Promise<void>,
): CloudAccess {
  let cached: { key: string; refreshToken: string; remote: CloudRemote } | undefined;
  let waiting: { id: CloudId; cancel(reason: Error): void } | undefined;
  // Goes up with each successful sign-in, so that a grant can tell whether it is still the latest.
  let signIns = 0;

  async function clientOf(id: CloudId): Promise<OAuthClient> {
    const { name, needsSecret } = CLOUDS[id];
    const { clientId, clientSecret } = settings.cloud(id);
    const file = clientSecretFile(id);
    // A client id in the settings goes before the built-in one. Its secret comes from the secrets
    // file if there is one, else from the settings.
    const client = clientId
      ? { clientId, clientSecret: secrets.has(file) ? await secrets.readSecret(file) : clientSecret }
      : builtinClient(id);
    if (!client) throw new Error(tx('还没有 {name} 的应用 ID', { name }));
    if (needsSecret && !client.clientSecret) throw new Error(tx('还没有 {name} 的客户端密钥', { name }));
    return client;
  }

  /** A token that is renewed after a disconnect or another sign-in must not come back into the file. */
  function grantOf(id: CloudId, client: OAuthClient, key: string, signIn: number): Grant {
    function onRotate(refreshToken: string): void {
      if (signIn !== signIns || !secrets.has(tokenFile(id))) return;
      // Keeps the cache in step with the file; otherwise `remote` would see two different tokens
      // and give up an object that still works.
      if (cached?.key === key) cached.refreshToken = refreshToken;
      secrets.saveToken(id, refreshToken).catch(console.error);
    }
    return { request, spec: CLOUDS[id], client, onRotate };
  }

  const keyOf = (id: CloudId, { clientId }: OAuthClient, folder: string) => [id, clientId, folder].join('|');
  const cancelLogin = () => waiting?.cancel(codedError('cancelled', tx('已取消')));

  async function authorize(id: CloudId, client: OAuthClient): Promise<{ code: string; verifier: string }> {
    // Every sign-in listens on the same port, so an earlier one has to end first.
    cancelLogin();
    const pair = pkce();
    const wait = waitForCallback({
      port: CLOUD_PORT,
      hosts: ['127.0.0.1', '::1'],
      path: new URL(CLOUDS[id].redirect).pathname,
      timeout: SIGN_IN_TIME,
      timedOut: tx('等了 10 分钟还没有授权完成'),
      answer(address) {
        const result = parseCallback(address, pair.state);
        const done = tx('可以关掉这个页面，回到 Lumivane 了（连接结果在 Lumivane 的同步设置里）。');
        const page = 'code' in result ? callbackPage(true, done) : callbackPage(false, result.error);
        // The result is passed on only if the `state` is ours. A stray or outdated redirect gets
        // its page, and the wait goes on.
        return { page, ...(address.searchParams.get('state') === pair.state && result) };
      },
    });
    const own = { id, cancel: wait.cancel };
    waiting = own;
    changed();
    try {
      // A port in use shows here, before any page opens, and the redirect cannot arrive before the
      // server listens.
      await wait.listening;
      const address = cloudAuthUrl(CLOUDS[id], client, pair);
      if (process.env.KQ_CLOUD_NO_OPEN) console.log('[cloud-auth]', address);
      else {
        const failed = (error: Error) =>
          wait.cancel(new Error(tx('打不开浏览器：{message}', { message: error.message })));
        // Not awaited, since the answer may come before the opener is done; a failure ends the
        // wait below instead.
        openInBrowser(address).catch(failed);
      }
      return { code: await wait.code, verifier: pair.verifier };
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== 'EADDRINUSE') throw error;
      throw new Error(tx('端口 {CLOUD_PORT} 被占用了，关掉占用它的程序再试', { CLOUD_PORT }));
    } finally {
      // A newer sign-in may have cancelled this one and taken its place, which must not be
      // cleared.
      if (waiting === own) waiting = undefined;
      changed();
    }
  }

  return {
    name: (id) => CLOUDS[id].name,
    hasBuiltinClient: (id) => builtinClient(id) !== undefined,
    isConnecting: (id) => waiting?.id === id,
    cancel: cancelLogin,

    forget() {
      cached = undefined;
    },

    async remote(id, folder) {
      const client = await clientOf(id);
      const refreshToken = await secrets.readSecret(tokenFile(id));
      const key = keyOf(id, client, folder);
      if (cached?.key !== key || cached.refreshToken !== refreshToken)
        cached = { key, refreshToken, remote: cloudRemote(grantOf(id, client, key, signIns), refreshToken, folder) };
      return cached.remote;
    },

    async connect(id, given) {
      // Looks at own keys, so that an inherited name such as `constructor` is not taken for a
      // cloud.
      if (!Object.hasOwn(CLOUDS, id)) throw new Error(tx('不认识的网盘'));
      const [clientId, clientSecret] = [given?.clientId?.trim(), given?.clientSecret?.trim()];
      if (clientId) {
        if (clientSecret) await secrets.saveSecret(clientSecretFile(id), clientSecret);
        // A new secret goes into the secrets file, and any copy in the settings is cleared.
        settings.changeCloud(id, { clientId, ...(clientSecret && { clientSecret: undefined }) });
      }
      const client = await clientOf(id);
      const { code, verifier } = await authorize(id, client);
      // Read after the wait, which can last minutes, so a folder changed meanwhile counts.
      const { folder } = settings.read();
      const key = keyOf(id, client, folder);
      const signIn = signIns + 1;
      const exchange = await cloudExchange(grantOf(id, client, key, signIn), code, verifier, folder);
      const { refreshToken, remote, account, refreshExpiresAt } = exchange;
      // Raised only once the exchange has succeeded. A failed sign-in thus leaves the earlier
      // grant able to store its renewed tokens, while a successful one shuts it out.
      signIns = signIn;
      await secrets.saveToken(id, refreshToken);
      cached = { key, refreshToken, remote };
      settings.changeCloud(id, { account, expired: false, expiresAt: refreshExpiresAt });
    },
  };
}
