import type { Dispatcher } from 'undici';

let known: Promise<Dispatcher | undefined> | undefined;

async function find(env: NodeJS.ProcessEnv): Promise<Dispatcher | undefined> {
  const isNamed = ['http_proxy', 'https_proxy'].some((name) => env[name] || env[name.toUpperCase()]);
  const noProxy = env.no_proxy || env.NO_PROXY || '';
  if (!isNamed || noProxy.trim() === '*') return undefined;
  const { EnvHttpProxyAgent } = await import('undici');
  const own = ['localhost', '127.0.0.1', '::1'];
  return new EnvHttpProxyAgent({ noProxy: [noProxy, ...own].filter(Boolean).join(','), proxyTunnel: false });
}

/** `fetch` over the proxy that the environment names. What is on this computer never goes over it. */
export async function fetchOverProxy(url: string | URL, init: RequestInit = {}): Promise<Response> {
  known ??= find(process.env);
  return fetch(url, Object.assign({ dispatcher: await known }, init));
}
