/** Whether a host, or a cookie's domain, is this domain or one of its subdomains. */
export const isAtOrBelow = (host: string, domain: string): boolean => `.${host.toLowerCase()}`.endsWith(`.${domain}`);
