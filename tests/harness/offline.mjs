// Loaded before the application: it reaches this machine only, also where there is a network.
import { appendFileSync } from 'node:fs';

/** Whoever names a file reads there which hosts were asked for. */
function refuse(hostname) {
  if (process.env.KQ_TEST_ASKED) appendFileSync(process.env.KQ_TEST_ASKED, `${hostname}\n`);
  return Object.assign(new Error(`getaddrinfo ENOTFOUND ${hostname}`), { code: 'ENOTFOUND' });
}

const { fetch } = globalThis;
globalThis.fetch = async (resource, options) => {
  const { protocol, hostname } = new URL(resource.url ?? resource);
  if (!protocol.startsWith('http') || /^(?:127(?:\.\d+){3}|\[::1\]|(?:.+\.)?localhost)$/.test(hostname))
    return fetch(resource, options);
  throw new TypeError('fetch failed', { cause: refuse(hostname) });
};

const dns = process.getBuiltinModule('node:dns');
const { lookup } = dns;
dns.lookup = (hostname, ...rest) => {
  if (/^(?:[\d.]+|.*:.*|(?:.+\.)?localhost)$/.test(hostname)) return lookup(hostname, ...rest);
  process.nextTick(rest.at(-1), refuse(hostname));
};
