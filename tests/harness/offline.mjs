// Loaded before the application: it reaches this machine only, also where there is a network.
const { fetch } = globalThis;
globalThis.fetch = async (resource, options) => {
  const { protocol, hostname } = new URL(resource.url ?? resource);
  if (!protocol.startsWith('http') || /^(?:127(?:\.\d+){3}|\[::1\]|(?:.+\.)?localhost)$/.test(hostname))
    return fetch(resource, options);
  const cause = Object.assign(new Error(`getaddrinfo ENOTFOUND ${hostname}`), { code: 'ENOTFOUND' });
  throw new TypeError('fetch failed', { cause });
};

const dns = process.getBuiltinModule('node:dns');
const { lookup } = dns;
dns.lookup = (hostname, ...rest) => {
  if (/^(?:[\d.]+|.*:.*|(?:.+\.)?localhost)$/.test(hostname)) return lookup(hostname, ...rest);
  process.nextTick(rest.at(-1), Object.assign(new Error(`getaddrinfo ENOTFOUND ${hostname}`), { code: 'ENOTFOUND' }));
};
