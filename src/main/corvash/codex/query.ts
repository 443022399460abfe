import type { LoginCtx } from '../adapter/index.ts';
import { shellEnv } from '../environment/index.ts';
import { clientInfo, queryServer } from '../queries/index.ts';

export type CodexRequest = (method: string, params: object) => Promise<unknown>;
export type CodexLaunch = Pick<LoginCtx, 'env' | 'loginPath' | 'version' | 'timeout'>;

const REQUEST_MS = 15_000;

/** Asks an app server that lives only for this, and opens no thread. Any failure gives nothing. */
export function queryCodex<Result>(
  path: string,
  { env, loginPath, version, timeout = REQUEST_MS }: CodexLaunch,
  ask: (request: CodexRequest) => Promise<Result>,
): Promise<Result | undefined> {
  return queryServer(path, ['app-server'], { env: shellEnv(env, loginPath), timeout }, async (rpc) => {
    const request: CodexRequest = (method, params) => rpc.request(method, params, { timeout: REQUEST_MS });
    const capabilities = { experimentalApi: false, requestAttestation: false };
    await request('initialize', { clientInfo: clientInfo(version), capabilities });
    rpc.notify('initialized');
    return ask(request);
  });
}
