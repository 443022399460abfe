/*
 * Turns picked Notion pages and databases into sets of the library, with their subpages, rows and
 * media. The functions inside `runNotionImport` share its state: a queue worked off breadth first,
 * the ids already `known`, and the pages `written`, by which links are resolved. A pick is read
 * before its set is opened, and what is found below it joins the queue with that same set. When
 * the queue is done, pages whose links pointed to later ones are rendered again, and then each
 * opened set is finished with the list of what it lacks.
 */
import type { NotionImportResult, NotionPick, NotionProgress } from '@lumivane/core/channels';
import { type JsonRecord, recordOf, writeFrontMatter } from '@lumivane/core/formats';
import { tx } from '@lumivane/core/i18n';
import { createCalls, NoAnswer } from './calls.ts';
import type { NotionIO } from './io.ts';
import { databaseRows, idOf, titleOf, untitled } from './listing.ts';
import { type Media, notionId, notionMarkdown, pageAddress, scanNotionPage } from './markup/index.ts';
import { coverPath, isWebAddress, placeOf } from './media.ts';
import { createNamer, safeName } from './names.ts';
import { beginSet, type ImportedPage, importedBefore } from './new-set.ts';
import { addressOf, fetchPage, type Page, pageProperties } from './pages.ts';

/** Deeper pages stay beside their parent: the library looks little deeper, and paths grow long. */
const MAX_DEPTH = 6;
/** So many pages in a row that fail like this mean that the connector is gone, or the disk full. */
const MAX_HOPELESS = 3;
const MAX_REASON = 400;

interface NewSet extends Awaited<ReturnType<typeof beginSet>> {
  /** By their source in Notion, the paths of its downloads inside it. */
  files: Map<string, string>;
  /**
   * One for each set, since assets are linked by their path, while sources share one namer for the
   * whole import.
   */
  assetName: ReturnType<typeof createNamer>;
  missing: NotionImportResult['failed'];
}

interface Item extends NotionPick {
  /** Absent for a pick, until it has been read. */
  set?: NewSet;
  /** Below `sources`. */
  folder: string[];
  /** Of a database's row. One without an id is nothing but this. */
  row?: JsonRecord;
}

interface ImportOptions {
  picks: NotionPick[];
  signal: AbortSignal;
  onProgress(progress: NotionProgress): void;
}

/**
 * Stands in for the page of a row without an id, which can't be fetched: its file then holds the
 * row's properties alone.
 */
const NO_PAGE = { title: '', icon: '', cover: '', properties: {}, content: '', references: {} };

/**
 * Errors that would meet the next page as well: no answer from the connector, or a disk that is
 * full, over its quota or read-only.
 */
const isHopeless = (error: unknown) =>
  error instanceof NoAnswer || ['ENOSPC', 'EDQUOT', 'EROFS'].includes((error as { code?: string }).code ?? '');

const sourcePath = (folder: string[], name: string) => ['sources', ...folder, name].join('/');
/**
 * From a page in `sources/a/b`, three steps lead up to the set's own folder, where asset paths
 * start.
 */
const upFrom = (folder: string[]) => '../'.repeat(folder.length + 1);

/** Makes a new set of each pick. What goes wrong with one page or file is told in the result, and the rest goes on. */
export async function runNotionImport(files: NotionIO, options: ImportOptions): Promise<NotionImportResult> {
  const { picks, signal, onProgress } = options;
  const counts = { pages: 0, databases: 0, files: 0, skipped: 0 };
  const result = { sets: [], failed: [], warnings: [] } as Pick<NotionImportResult, 'sets' | 'failed' | 'warnings'>;
  const changed = new Set<string>();
  // A path counts as changed only after its write has succeeded.
  const io: NotionIO = { ...files, write: (path, data) => files.write(path, data).then(() => void changed.add(path)) };
  const calls = createCalls(io, signal);
  // Reserved in the namer below, so that a page of this very title gets another file name.
  const noteName = `${tx('导入没有做完')}.md`;
  /** Links find a source by its name alone. */
  const sourceName = createNamer([noteName]);
  const before = await importedBefore(io);
  const written = new Map<string, ImportedPage>();
  const relinks: (() => Promise<void>)[] = [];
  const sets: NewSet[] = [];
  // Starts with the picks, so that one lying below another is not queued as its child: it has a
  // set of its own.
  const known = new Set(picks.map(({ id }) => id));
  const queue: Item[] = [];

  // For a page that comes with a part missing; `fail` is for one that does not come. Before a
  // pick's set is opened, only the result can tell of either.
  function lack(item: Item, warning: string): void {
    result.warnings.push(warning);
    item.set?.missing.push({ title: item.title, url: item.url, reason: warning });
  }

  function fail({ title, url, set }: Item, reason: string): void {
    result.failed.push({ title, url, reason });
    set?.missing.push({ title, url, reason });
  }

  async function fetchFile(item: Item, address: string) {
    const file = isWebAddress(address) && !signal.aborted ? await io.download(address, signal) : null;
    const { title } = item;
    // A stop is told first, since a download that was broken off or not begun says nothing about
    // the address.
    if (signal.aborted && !file) lack(item, tx('「{title}」有一部分内容没取到', { title }));
    else if (!isWebAddress(address)) result.warnings.push(tx('「{title}」里有一个附件拿不到下载地址', { title }));
    else if (!file) lack(item, tx('「{title}」里有一个附件没下载下来', { title }));
    return file;
  }

  /** One that can't be written is missing like one that can't be had: its page still comes. */
  async function keepFile(item: Item, set: NewSet, path: string, data: Uint8Array): Promise<boolean> {
    try {
      await io.write(`${set.id}/${path}`, data);
      counts.files++;
      return true;
    } catch (error) {
      lack(item, tx('「{title}」里有一个附件没下载下来', { title: item.title }));
      result.warnings.push((error as Error).message);
      return false;
    }
  }

  async function downloadMedia(item: Item, set: NewSet, media: Media, references: JsonRecord): Promise<void> {
    // A file used by several pages of a set is kept once. After a failure there is no entry, so
    // the next page that uses it tries again.
    if (set.files.has(media.src)) return;
    const address = addressOf(references[media.src]) || media.src;
    const file = await fetchFile(item, address);
    // A video of another site is a web page, and stays a link.
    if (!file || (media.kind !== 'file' && file.type.startsWith('text/html'))) return;
    const { folder, stem, extension } = placeOf(media, address, file.type);
    // Without a folder the file is a source itself: it lies beside its page and takes its name
    // from the same namer as the pages.
    const name = (folder ? set.assetName : sourceName)(stem, `.${extension}`);
    const path = folder ? `${folder}/${name}` : sourcePath(item.folder, name);
    if (await keepFile(item, set, path, file.data)) set.files.set(media.src, path);
  }

  // Gives the value for the front matter: the path of the saved copy, or the address itself if
  // none could be kept.
  async function downloadCover(item: Item, set: NewSet, address: string): Promise<string | undefined> {
    const file = isWebAddress(address) && (await fetchFile(item, address));
    if (!file) return address || undefined;
    const path = coverPath(item.id, address, file.type);
    return (await keepFile(item, set, path, file.data)) ? upFrom(item.folder) + path : address;
  }

  async function rowsOf(item: Item, { dataSources }: Pick<Page, 'dataSources'>) {
    const { title } = item;
    const rows: (NotionPick & { row: JsonRecord })[] = [];
    // A row comes with its fields under `properties` or bare. Its title is sought in `title`, then
    // in a field of type title, then in columns of the usual names.
    function take(given: JsonRecord): void {
      const row = recordOf(given.properties ?? given);
      const id = idOf(given) ?? '';
      const titled = Object.values(row).find((value) => recordOf(value).type === 'title');
      const name = titleOf(given.title ?? titled ?? row.Name ?? row.name ?? row.名称) || untitled();
      rows.push({ id, url: id ? pageAddress(id) : item.url, title: name, kind: 'page', row });
    }
    if (dataSources.length === 0) result.warnings.push(tx('数据库「{title}」没有找到数据源', { title }));
    for (const source of dataSources) {
      // Rows taken before a source fails are kept, and the next source is still tried.
      try {
        if (await databaseRows(calls, source, take)) continue;
        lack(item, tx('数据库「{title}」可能只导入了一部分行（Notion 这次只给了 {n} 行）', { title, n: rows.length }));
      } catch (error) {
        const reason = signal.aborted ? tx('导入已停止') : (error as Error).message;
        lack(item, tx('数据库「{title}」的行没取到：{error}', { title, error: reason }));
      }
    }
    return rows;
  }

  /** Pages that come later are linked once they are there, unless the file has been edited by then. */
  async function writePage(item: Item, set: NewSet, file: string, head: JsonRecord, content: string, links: string[]) {
    // A file among the sources is linked by its bare name, so `sources/Travel/ticket.pdf` gives
    // `ticket.pdf`; an asset is linked by its path relative to this page.
    const media = (src: string) => {
      const path = set.files.get(src);
      if (path?.startsWith('sources/')) return { path: path.slice(path.lastIndexOf('/') + 1), isSource: true };
      return path ? { path: upFrom(item.folder) + path } : undefined;
    };
    // `Object.keys` counts the characters of a string, the entries of an array and the fields of a
    // record alike, so empty ones of each drop out. A bare number would drop out too.
    const filled = Object.entries(head).filter(([, value]) => value && Object.keys(value).length > 0);
    function page(id: string) {
      const found = written.get(id) ?? before.pages.get(id);
      // Other sets may hold sources of that name too.
      return found && found.set !== set.id ? { ...found, name: `${found.set}/${found.name}` } : found;
    }
    // Looks links up in `written` at the time of the call, so a second call after the queue is
    // done can give a different text.
    function render(): string {
      const body = notionMarkdown(content, { page, media });
      return `---\n${writeFrontMatter(Object.fromEntries(filled))}---\n${body.trim() && `\n${body}\n`}`;
    }
    const [path, text] = [`${set.id}/${sourcePath(item.folder, file)}`, render()];
    await io.write(path, text);
    // The page itself is not in `written` yet, so one that links to itself is rendered again too.
    if (links.every((id) => written.has(id))) return;
    relinks.push(async () => {
      const linked = render();
      if (linked !== text && (await io.readText(path)) === text) await io.write(path, linked);
    });
  }

  async function openSet(item: Item): Promise<NewSet> {
    const begun = await beginSet(io, item, noteName);
    const set: NewSet = { ...begun, files: new Map(), assetName: createNamer(), missing: [] };
    result.sets.push({ id: set.id, name: set.name });
    // Listed at once, so that the set is finished even if the pick's own page then fails.
    sets.push(set);
    return set;
  }

  async function importItem(item: Item): Promise<void> {
    // Reading comes before `openSet`, so a pick that can't be read leaves no set behind.
    const { page, whole } = item.id
      ? await fetchPage(calls, item.url, signal)
      : { page: { ...NO_PAGE, dataSources: [] as string[] }, whole: true };
    // Kept on the item, so that later warnings and failures name the page by its own title.
    item.title = page.title || item.title || untitled();
    item.set ??= await openSet(item);
    const { title, set } = item;
    if (!whole) lack(item, tx('「{title}」有一部分内容没取到', { title }));
    const file = sourceName(safeName(title) || untitled(), '.md');
    const name = file.slice(0, -'.md'.length);

    const scan = scanNotionPage(page.content);
    const rows = item.kind === 'database' ? await rowsOf(item, page) : [];
    // In a folder six deep the name is cut off again, so children land beside their parent.
    const folder = [...item.folder, name].slice(0, MAX_DEPTH);
    // Queued before the page is written, so children still come when their parent's file fails.
    // Rows without an id can't be told apart and are not checked for duplicates.
    for (const child of [...scan.children, ...rows]) {
      if (child.id && known.has(child.id)) continue;
      known.add(child.id);
      queue.push({ ...child, set, folder });
    }
    // Media must come before `writePage`, which links only what it finds in `set.files`.
    for (const media of scan.media) await downloadMedia(item, set, media, page.references);
    const cover = await downloadCover(item, set, page.cover);

    const { tags, properties } = pageProperties({ ...item.row, ...page.properties }, title);
    const head = { title, notion_id: item.id, notion_url: item.url, icon: page.icon, cover, tags, properties };
    const listed = rows.filter(({ id }) => id);
    // A row's title may stand in a column of any name; the link then takes it from the row's own page.
    const labelOf = ({ title }: NotionPick) => (title === untitled() ? '' : title.replace(/["\n]/g, ' '));
    // Rows are added as Notion's own mention tags, so they become links in the same way as
    // mentions in the text. Quotes and line breaks would break the attribute.
    const index = listed.map((row) => `- <mention-page url="${row.url}" title="${labelOf(row)}"/>`);
    const links = [...scan.mentions, ...[...scan.children, ...listed].map(({ id }) => id)];
    await writePage(item, set, file, head, [page.content, ...index].join('\n'), links);
    // Only after the write, so that no link leads to a page that failed. A database is also found
    // by the ids of its data sources.
    for (const id of [item.id, ...(item.kind === 'database' ? page.dataSources.map(notionId) : [])]) {
      if (id) written.set(id, { set: set.id, name, title });
    }
    counts[item.kind === 'database' ? 'databases' : 'pages']++;
  }

  const fresh = [...new Map(picks.map((pick) => [pick.id, pick])).values()];
  const waiting = fresh.filter(({ id }) => !before.picks.has(id));
  counts.skipped = fresh.length - waiting.length;
  let [done, hopeless, lastError] = [0, 0, ''];
  // One set after the other, so that an import that breaks off leaves at most one unfinished.
  for (const [at, pick] of waiting.entries()) {
    queue.push({ ...pick, folder: [] });
    for (let item = queue.shift(); item; item = queue.shift()) {
      // The last two terms count the current item and the picks after it. With two picks, the
      // first having three children, the first child sees 1 + 2 + 2 - 0 = 5.
      const total = done + queue.length + waiting.length - at;
      try {
        // Inside the `try`, so that after a stop each item still in the queue is told as failed.
        signal.throwIfAborted();
        // This error is hopeless itself, so the count never falls back and the remaining items
        // fail without a call, with the last reason.
        if (hopeless >= MAX_HOPELESS) throw new NoAnswer(lastError);
        onProgress({ title: item.title, done, total, files: counts.files });
        await importItem(item);
        hopeless = 0;
      } catch (error) {
        lastError = (error as Error).message.slice(0, MAX_REASON);
        hopeless = isHopeless(error) ? hopeless + 1 : 0;
        fail(item, signal.aborted ? tx('导入停止时还没轮到它') : lastError);
      }
      done++;
    }
  }
  // Runs after a stop as well, and a step that fails costs a warning but not the steps after it.
  for (const step of [...relinks, ...sets.map((set) => () => set.finish(set.missing))]) {
    await step().catch((error) => result.warnings.push(error.message));
  }
  return { ...result, ...counts, cancelled: signal.aborted, changed: [...changed] };
}
