import { strToU8, type Zippable, zipSync } from 'fflate';

/** The same bytes from the same files, whenever the build runs. */
const mtime = '2026-01-01T00:00:00';

/** The files in a zip archive, in their order. What is packed already is stored as it is. */
export function zip(files: Iterable<readonly [path: string, content: string | Uint8Array]>): Uint8Array {
  const entries: Zippable = {};
  for (const [path, content] of files) {
    const isPacked = path === 'mimetype' || /\.(?:png|zip|epub|docx|pptx|xlsx)$/.test(path);
    entries[path] = [typeof content === 'string' ? strToU8(content) : content, { level: isPacked ? 0 : 9, mtime }];
  }
  return zipSync(entries);
}

export const escapeXml = (text: string): string =>
  text.replace(/[&<>"]/g, (sign) => `&${{ '&': 'amp', '<': 'lt', '>': 'gt', '"': 'quot' }[sign]};`);

const DECLARATION = '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n';
export const xml = (text: string): string => DECLARATION + text;

const OFFICE = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';

/** The relationships of an Office part, by id: the kind and the target. */
export const relationships = (entries: readonly (readonly [id: string, kind: string, target: string])[]): string =>
  xml(
    '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships">' +
      entries
        .map(([id, kind, target]) => `<Relationship Id="${id}" Type="${OFFICE}/${kind}" Target="${target}"/>`)
        .join('') +
      '</Relationships>',
  );

/** The list of an Office file's parts with their types below `application/vnd.openxmlformats-officedocument`. */
export const contentTypes = (parts: readonly (readonly [path: string, type: string])[]): string =>
  xml(
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">' +
      '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>' +
      '<Default Extension="xml" ContentType="application/xml"/><Default Extension="png" ContentType="image/png"/>' +
      parts
        .map(
          ([path, type]) =>
            `<Override PartName="/${path}" ContentType="application/vnd.openxmlformats-officedocument.${type}+xml"/>`,
        )
        .join('') +
      '</Types>',
  );
