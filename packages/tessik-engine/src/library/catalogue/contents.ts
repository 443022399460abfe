import { createHash } from 'node:crypto';
import { createReadStream } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Readable } from 'node:stream';
import type { CatalogueFile } from './catalogue.ts';
import { contentOf, membersOf } from './zip.ts';

/** The files of a folder or an archive, by their paths in it. */
export interface Contents {
  files: ReadonlyMap<string, { bytes: number; read(): Readable | Promise<Readable> }>;
}

/** No pack has nearly as many; somebody may drop the folder with everything he has. */
const MOST_FILES = 100_000;
const DEEPEST = 12;

/** Names with accents have two forms; the catalogue has the composed one. */
const named = (path: string) => path.normalize('NFC');

/** Links are not followed, and what is no plain file isn't touched. */
async function filesBelow(folder: string, inside = '', depth = 0, found: Map<string, string> = new Map()) {
  if (depth > DEEPEST) return found;
  for (const entry of await readdir(join(folder, inside), { withFileTypes: true })) {
    if (found.size >= MOST_FILES) break;
    if (entry.name.startsWith('.')) continue;
    const path = inside === '' ? entry.name : `${inside}/${entry.name}`;
    if (entry.isDirectory()) await filesBelow(folder, path, depth + 1, found);
    else if (entry.isFile()) found.set(named(path), join(folder, path));
  }
  return found;
}

/** What a dropped folder or ZIP archive holds; undefined for any other file. */
export async function contentsOf(path: string): Promise<Contents | undefined> {
  const found = await stat(path);
  if (found.isDirectory()) {
    const files = [...(await filesBelow(path))].map(async ([inside, file]) => {
      const { size } = await stat(file);
      return [inside, { bytes: size, read: () => createReadStream(file) }] as const;
    });
    return { files: new Map(await Promise.all(files)) };
  }
  const members = found.isFile() ? await membersOf(path) : undefined;
  return (
    members && {
      files: new Map(
        members
          // Folders, and what one system adds for itself.
          .filter((member) => !/\/$|^__MACOSX\/|(?:^|\/)\./.test(member.path))
          .map((member) => [named(member.path), { bytes: member.bytes, read: () => contentOf(path, member) }]),
      ),
    }
  );
}

/** The SHA-256 of a content, or undefined as soon as it is longer than it should be. */
export async function digestWithin(content: Readable, bytes: number): Promise<string | undefined> {
  const hash = createHash('sha256');
  let length = 0;
  // Leaving the loop closes what is read.
  for await (const chunk of content) {
    length += chunk.length;
    if (length > bytes) return undefined;
    hash.update(chunk);
  }
  return hash.digest('hex');
}

/** One digest for the whole content of a pack. */
export function fingerprintOf(files: readonly Pick<CatalogueFile, 'path' | 'sha256'>[]): string {
  const lines = files.map(({ path, sha256 }) => `${sha256}  ${path}\n`).sort();
  return createHash('sha256').update(lines.join('')).digest('hex');
}
