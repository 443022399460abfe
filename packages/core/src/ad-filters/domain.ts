const DOMAIN = /^(?:[a-z0-9_-]+\.)*[a-z0-9_-]+$/;

/** The domain in lower case, or nothing for what is none, such as `google.*`. */
export function normalDomain(text: string): string | undefined {
  const domain = text.trim().toLowerCase();
  return domain.length < 254 && DOMAIN.test(domain) ? domain : undefined;
}

/** `a.b.com` gives itself, `b.com` and `com`. */
export function withParents(domain: string): string[] {
  const labels = domain.split('.');
  return labels.map((_, index) => labels.slice(index).join('.'));
}
