/*
 * Sends requests over the proxy named in the environment, or directly where none is named. The
 * variables are read at the first request; `known` keeps the promise, so requests that start
 * together share one agent and later changes to the environment have no effect.
 */
import type { Dispatcher } from 'undici';

let known: Promise<Dispatcher | undefined> | undefined;

async function find(env: NodeJS.ProcessEnv): Promise<Dispatcher | undefined> {
  const [httpProxy, httpsProxy] = ['http_proxy', 'https_proxy'].map((name) => {
    const proxy = env[name] || env[name.toUpperCase()];
    return proxy?.replace(/^(?!.*:\/\/)/, 'http://');
  });
  const noProxy = env.no_proxy || env.NO_PROXY || '';
  if (!(httpProxy || httpsProxy) || noProxy.trim() === '*') return undefined;
  // Loaded only where a proxy is needed.
  const { EnvHttpProxyAgent } = await import('undici');
  const direct = [noProxy, 'localhost', '127.0.0.1', '::1'].filter(Boolean).join(',');
  return new EnvHttpProxyAgent({ httpProxy, httpsProxy, noProxy: direct, proxyTunnel: false });
}

/** `fetch` over the proxy that the environment names. What is on this computer never goes over it. */
export async function fetchOverProxy(url: string | URL, init: RequestInit = {}): Promise<Response> {
  known ??= find(process.env).catch((error) => void console.warn('The proxy of the environment is not used:', error));
  return fetch(url, Object.assign({ dispatcher: await known }, init));
}
