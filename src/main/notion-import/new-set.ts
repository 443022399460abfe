import type { NotionImportResult, NotionPick } from '@lumivane/core/channels';
import { parseSetMeta, recordOf, SET_FILE, setMetaToJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { baseName, MemoryFS, Vault } from '@lumivane/core/library';
import type { NotionIO } from './io.ts';
import { untitled } from './listing.ts';
import { link } from './markup/index.ts';
import { createNamer, safeName } from './names.ts';

async function metaOf(io: NotionIO, set: string) {
  return parseSetMeta((await io.readText(`${set}/${SET_FILE}`)) ?? '', set);
}

/** A page of Notion as the library has it: the set, and the source's name without extension. */
export interface ImportedPage {
  set: string;
  name: string;
  title: string;
}

/**
 * The picks of which the library has a whole import, and all pages that came with them, by their ids. An import that
 * broke off can be made again.
 */
export async function importedBefore(io: NotionIO) {
  const picks = new Set<unknown>();
  const pages = new Map<string, ImportedPage>();
  for (const set of await io.topNames()) {
    const { id: pick, complete } = recordOf((await metaOf(io, set))?.notion);
    if (!complete) continue;
    picks.add(pick);
    for (const path of await io.notes(set)) {
      const [, head = ''] = /^---\n(.*?)\n---\n/s.exec((await io.readText(path)) ?? '') ?? [];
      const [, id] = /^notion_id: ['"]?([\da-f]{32})\b/m.exec(head) ?? [];
      const name = baseName(path).slice(0, -'.md'.length);
      if (id) pages.set(id, { set, name, title: name });
    }
  }
  return { picks, pages };
}

/**
 * Makes a set in a folder that was not there. Until it is finished it holds a note that says so, which stays true
 * should the application end meanwhile.
 */
export async function beginSet(io: NotionIO, pick: NotionPick, noteName: string) {
  const free = createNamer(await io.topNames());
  const stem = safeName(pick.title) || untitled();
  let id = free(stem);
  while (!(await io.claimFolder(id))) id = free(stem);
  // With its folder's number, to be told from the set of the same name.
  const name = pick.title + id.slice(stem.length);

  const note = `${id}/sources/${noteName}`;
  const notice = `${tx('这次导入没有做完，有些页面不在这里。再导入一次会得到一个新的集合，这一个不会被改动。')}\n\n${link(pick.title, pick.url)}\n`;
  try {
    await io.write(note, notice);
    // The engine knows what a new set holds.
    const files = new MemoryFS();
    await new Vault(files).createSet(id, { name, notion: { id: pick.id, complete: false } });
    for (const [path, content] of files.files) await io.write(path, content);
  } catch (error) {
    // Nobody would see that folder, and it would keep the name.
    await io.remove(id).catch(() => {});
    throw error;
  }

  async function finish(missing: NotionImportResult['failed']): Promise<void> {
    const meta = await metaOf(io, id);
    if (!meta) return;
    if (missing.length > 0) {
      const lines = missing.map(({ title, url, reason }) => `- ${link(title, url)} — ${reason.replace(/\s+/g, ' ')}`);
      return io.write(note, `${notice}\n${lines.join('\n')}\n`);
    }
    await io.write(`${id}/${SET_FILE}`, setMetaToJson({ ...meta, notion: { id: pick.id, complete: true } }));
    await io.remove(note);
  }

  return { id, name, finish };
}
