/*
 * Looks up the content type for a path's extension in a fixed table; an unlisted extension gives
 * undefined, which previewFileOf treats as a refusal.
 */
import { extname } from 'node:path';

const text = (type: string) => `${type}; charset=utf-8`;
/**
 * Only for extensions that equal their subtype: `png` becomes `image/png`, while `jpg` needs an
 * entry of its own.
 */
const named = (kind: string, extensions: string) =>
  extensions.split(' ').map((name) => [name, `${kind}/${name}`] as const);

const TYPES = new Map<string, string>([
  ...named('image', 'png gif webp avif bmp jpeg'),
  ...named('font', 'woff woff2 ttf otf'),
  ...named('audio', 'aac wav flac ogg'),
  ...named('video', 'mp4 webm'),
  ...Object.entries({
    html: text('text/html'),
    htm: text('text/html'),
    css: text('text/css'),
    js: text('text/javascript'),
    mjs: text('text/javascript'),
    json: text('application/json'),
    txt: text('text/plain'),
    md: text('text/plain'),
    csv: text('text/csv'),
    xml: text('application/xml'),
    svg: 'image/svg+xml',
    jpg: 'image/jpeg',
    ico: 'image/x-icon',
    pdf: 'application/pdf',
    mp3: 'audio/mpeg',
    m4a: 'audio/mp4',
    opus: 'audio/ogg',
    m4v: 'video/mp4',
    mov: 'video/quicktime',
    ogv: 'video/ogg',
  }),
]);

/**
 * `A.HTML` is looked up as `html`; `.env` has no extension by extname's rules and finds nothing.
 */
export const contentTypeOf = (path: string): string | undefined => TYPES.get(extname(path).slice(1).toLowerCase());
