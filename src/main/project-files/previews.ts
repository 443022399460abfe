import { randomBytes } from 'node:crypto';
import { basename, dirname, join } from 'node:path';
import { contentTypeOf } from './content-types.ts';
import { isWithin, projectFileAllowed, realOrNull } from './roots.ts';

const MAX_TOKENS = 200;
const PAGE = /\.html?$/i;
/** A strict preview gets only what a web page uses. */
const DOCUMENTS = /\.(txt|md|xml|pdf)$/i;

const tokens = new Map<string, { dir: string; strict: boolean }>();

/** Nothing comes from the network or from another preview. */
export const strictPolicy = (origin: string): string =>
  [
    "default-src 'none'",
    `script-src 'unsafe-inline' 'unsafe-eval' ${origin} data: blob:`,
    `style-src 'unsafe-inline' ${origin} data:`,
    `img-src ${origin} data: blob:`,
    `font-src ${origin} data:`,
    `media-src ${origin} data: blob:`,
    `connect-src ${origin} data: blob:`,
    "form-action 'none'",
    "base-uri 'none'",
  ].join('; ');

/** The wildcard covers the application's own origins too; their secrets, which a preview never learns, keep it out. */
export const LOOSE_POLICY = "default-src * data: blob: 'unsafe-inline' 'unsafe-eval'; base-uri 'none'";

function tokenFor(dir: string, strict: boolean): string {
  for (const [token, grant] of tokens) if (grant.dir === dir && grant.strict === strict) return token;
  const token = randomBytes(12).toString('hex');
  tokens.set(token, { dir, strict });
  if (tokens.size > MAX_TOKENS) tokens.delete(tokens.keys().next().value ?? '');
  return token;
}

/** An address under which a project's web page can read its own folder and nothing else. */
export function previewUrlOf(path: unknown, strict: boolean): string | null {
  const real = projectFileAllowed(path) && PAGE.test(path) ? realOrNull(path) : null;
  if (!projectFileAllowed(real) || !PAGE.test(real)) return null;
  return `kq-pv://${tokenFor(dirname(real), strict)}/${encodeURIComponent(basename(real))}`;
}

export function previewFileOf(address: string): { abs: string; type: string; strict: boolean } | null {
  try {
    const url = new URL(address);
    const grant = tokens.get(url.host);
    const path = url.pathname.split('/').filter(Boolean).map(decodeURIComponent).join('/');
    if (!grant || path === '' || /(^|[/\\])\./.test(path)) return null;
    const abs = realOrNull(join(grant.dir, path));
    const type = abs && isWithin(grant.dir, abs) && contentTypeOf(abs);
    return type && !(grant.strict && DOCUMENTS.test(abs)) ? { abs, type, strict: grant.strict } : null;
  } catch {
    return null;
  }
}
