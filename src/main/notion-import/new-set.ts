import type { NotionImportResult, NotionPick } from '@lumivane/core/channels';
import { parseSetMeta, SET_FILE, setMetaToJson } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { MemoryFS, Vault } from '@lumivane/core/library';
import { recordOf } from './calls.ts';
import type { NotionIO } from './io.ts';
import { untitled } from './listing.ts';
import { link } from './markup/index.ts';
import { createNamer, safeName } from './names.ts';

async function metaOf(io: NotionIO, set: string) {
  return parseSetMeta((await io.readText(`${set}/${SET_FILE}`)) ?? '', set);
}

/** The picks of which the library has a whole import. One that broke off can be made again. */
export async function importedBefore(io: NotionIO): Promise<Set<unknown>> {
  const metas = await Promise.all((await io.topNames()).map((set) => metaOf(io, set)));
  return new Set(metas.map((meta) => recordOf(meta?.notion)).flatMap(({ id, complete }) => (complete ? id : [])));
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
  await io.write(note, notice);

  // The engine knows what a new set holds.
  const files = new MemoryFS();
  await new Vault(files).createSet(id, { name, notion: { id: pick.id, complete: false } });
  for (const [path, content] of files.files) await io.write(path, content);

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
