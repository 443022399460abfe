/*
 * Turns the answers of a model hub's web API into the entries and details that the app shows.
 * Every request goes through `get`, which settles status, shape and the link to the next page, so
 * the callers deal with parsed bodies only. A search lists repositories, filters and ranks them,
 * and then reads the files of the best ones to work out variants and fit; a detail does the same
 * for one repository. The client keeps no state between calls.
 */
import type { HubDetail, HubEntry, HubQuery, ModelFormat } from '@lumivane/core/channels';
import { tx } from '@lumivane/core/i18n';
import { quantOf } from './names.ts';
import { checkRepoId, fitOf, formatOf, type HubFile, isRepoId, recommend, variants } from './variants.ts';

export interface HubOptions {
  /**
   * In the unit of the file sizes, since `fitOf` compares the two directly.
   */
  gpuLimit: number;
  /** The repositories that are in the models folder. */
  local: ReadonlySet<string>;
}

/**
 * The small part of `fetch` that the client uses, which lets a test pass in a stub. A rejection
 * means that the hub wasn't reached; an HTTP error has to arrive as a status.
 */
type Request = (
  url: string,
) => Promise<{ status: number; headers: { get(name: string): string | null }; json(): Promise<unknown> }>;

/** A repository as the hub describes it. */
interface Repo {
  id: string;
  downloads?: number;
  likes?: number;
  lastModified?: string;
  pipeline_tag?: string;
  safetensors?: { total?: number };
  gguf?: { total?: number };
  gated?: boolean | string;
  cardData?: { license?: string | string[] };
}

/**
 * `gated` and `cardData` aren't asked for here because only `repoDetail` reads them, from the
 * record of a single repository.
 */
const FIELDS = ['downloads', 'likes', 'lastModified', 'safetensors', 'pipeline_tag', 'tags', 'gguf'];
const CHAT_TASK = /text-generation|image-text-to-text|any-to-any|conversational/;
const UNCENSORED_TERMS = ['uncensored', 'abliterated', 'heretic'];
/**
 * Made from the search terms, so that a repository found by one of them is kept just when its id
 * has one too.
 */
const UNCENSORED = new RegExp(UNCENSORED_TERMS.join('|'), 'i');
const RESULTS = 30;
const PARALLEL_LISTS = 8;
/** A thousand files come on one. */
const MOST_PAGES = 50;

const facts = (repo: Repo) => ({
  params: repo.safetensors?.total ?? repo.gguf?.total ?? null,
  vision: repo.pipeline_tag === 'image-text-to-text',
});

/** The client of the public model hub at `address`. */
export function createLocalHub(address: string, request: Request) {
  // As a hotel's sign-in page or a broken mirror gives it.
  const senseless = () => new Error(tx('模型库（{address}）的回答看不懂。请检查网络或代理，然后重试', { address }));

  async function get<T>(url: string, kind: 'list' | 'record' = 'list'): Promise<{ body: T; next?: string }> {
    const answer = await request(url).catch((cause) => {
      throw new Error(tx('连不上模型库（{address}）。请检查网络或代理，然后重试', { address }), { cause });
    });
    if (answer.status !== 200) throw new Error(tx('模型库没有给出结果：HTTP {status}', { status: answer.status }));
    const next = /<([^>]+)>;\s*rel="next"/.exec(answer.headers.get('link') ?? '')?.[1];
    // A body that isn't JSON becomes null and so fails the shape test below with the same message.
    const body = await answer.json().catch(() => null);
    if (typeof body !== 'object' || !body || Array.isArray(body) !== (kind === 'list')) throw senseless();
    // A mirror passes on the links of the hub that it mirrors.
    return {
      body: (Array.isArray(body) ? body.filter(Boolean) : body) as T,
      next: next?.replace(/^.*?(?=\/api\/)/, address),
    };
  }

  // Follows the pages one after another, since each address comes from the page before. The id is
  // checked first because it becomes part of the URL path.
  async function repoFiles(id: string): Promise<HubFile[]> {
    checkRepoId(id);
    const files: HubFile[] = [];
    let url: string | undefined = `${address}/api/models/${id}/tree/main?recursive=true`;
    for (let pages = 0; url; pages++) {
      // Ends a chain of links that never stops: fifty pages are read, and a link to one more
      // rejects.
      if (pages === MOST_PAGES) throw senseless();
      const page: { body: (HubFile & { type: string })[]; next?: string } = await get(url);
      for (const { type, path, size } of page.body) {
        if (type !== 'file') continue;
        // One bad entry fails the whole list, because sizes are summed and compared later and a
        // wrong one would distort fit and order. Folders are skipped before this, so they need no
        // size.
        if (typeof path !== 'string' || !Number.isSafeInteger(size) || size < 0) throw senseless();
        files.push({ path, size });
      }
      url = page.next;
    }
    return files;
  }

  // Reads one page of at most 60 repositories and ignores its next link. With an empty term the
  // search parameter is left out altogether.
  async function listing(term: string, format: ModelFormat, sort: string): Promise<Repo[]> {
    const parameters = [
      ...(term ? [['search', term]] : []),
      ...Object.entries({ filter: format, sort, direction: '-1', limit: '60' }),
      ...FIELDS.map((field) => ['expand[]', field]),
    ];
    const query = parameters.map((pair) => pair.map(encodeURIComponent).join('=')).join('&');
    return (await get<Repo[]>(`${address}/api/models?${query}`)).body.filter(({ id }) => isRepoId(id));
  }

  // A repository without variants still gives an entry, with a null size and the fit `unknown`.
  // `variant` is named only where there is a choice. The quantisation is looked for at the end of
  // the id, so a format suffix has to go first: `a/m-4bit-mlx` gives `4bit`.
  async function entryOf(repo: Repo, format: ModelFormat, { gpuLimit, local }: HubOptions): Promise<HubEntry> {
    const { id } = repo;
    const [author = '', name = ''] = id.split('/');
    const all = variants(await repoFiles(id), format);
    const best = recommend(all, gpuLimit);
    return {
      id,
      author,
      name,
      downloads: Number(repo.downloads) || 0,
      likes: Number(repo.likes) || 0,
      updated: repo.lastModified,
      ...facts(repo),
      format,
      size: best?.size ?? null,
      variant: best && all.length > 1 ? best.name : null,
      ...(best && { variants: all.length }),
      fit: fitOf(best?.size ?? 0, gpuLimit),
      local: local.has(id),
      quant: quantOf(id.replace(/-(?:mlx|gguf)$/i, '')),
    };
  }

  async function searchModels(wish: HubQuery, options: HubOptions): Promise<HubEntry[]> {
    const { format = 'mlx', sort = 'downloads', uncensored } = wish;
    const words = wish.query?.trim() ?? '';
    // Typed words replace the fixed terms, but the name filter below still applies if `uncensored`
    // is set.
    const terms = !words && uncensored ? UNCENSORED_TERMS : [words];
    const listed = (await Promise.all(terms.map((term) => listing(term, format, sort)))).flat();
    // Anything that isn't a number ranks as 0, which leaves the order to the comparison of
    // `lastModified`.
    const rank = (repo: Repo) => Number(repo[sort]) || 0;
    // Removing duplicates has to be the first filter, as its `index` counts positions in `listed`.
    // Cutting to the limit comes last, so that only repositories that will be shown cost a file
    // listing.
    const best = listed
      .filter(({ id }, index) => listed.findIndex((other) => other.id === id) === index)
      .filter(({ id, pipeline_tag: task }) => (!task || CHAT_TASK.test(task)) && (!uncensored || UNCENSORED.test(id)))
      .sort((a, b) => rank(b) - rank(a) || String(b.lastModified ?? '').localeCompare(a.lastModified ?? ''))
      .slice(0, RESULTS);
    const entries: HubEntry[] = [];
    // One iterator shared by all workers: each takes the next repository when it is done with its
    // last, so none is read twice. Writing by index keeps the ranking whatever order the answers
    // come in.
    const remaining = best.entries();
    async function work(): Promise<void> {
      for (const [index, repo] of remaining) entries[index] = await entryOf(repo, format, options);
    }
    await Promise.all(Array.from({ length: PARALLEL_LISTS }, work));
    return entries;
  }

  // The format comes from the files themselves, not from the caller. The hub gives `gated` as a
  // boolean or a text and the license as a text or a list, so both are brought to one form.
  async function repoDetail(id: string, { gpuLimit, local }: HubOptions): Promise<HubDetail> {
    checkRepoId(id);
    const [{ body: repo }, files] = await Promise.all([
      get<Repo>(`${address}/api/models/${id}`, 'record'),
      repoFiles(id),
    ]);
    const format = formatOf(files);
    const all = variants(files, format);
    const best = recommend(all, gpuLimit);
    return {
      id,
      format,
      license: [repo.cardData?.license].flat()[0] ?? null,
      ...facts(repo),
      gated: Boolean(repo.gated),
      variants: all.map(({ name, size }) => ({ name, size, fit: fitOf(size, gpuLimit) })),
      recommended: best?.name ?? null,
      size: best?.size ?? null,
      fit: fitOf(best?.size ?? 0, gpuLimit),
      local: local.has(id),
    };
  }

  // Encodes segment by segment to keep the slashes: `4 bit/w.safetensors` ends in
  // `4%20bit/w.safetensors`.
  const fileUrl = (id: string, path: string): string =>
    `${address}/${id}/resolve/main/${path.split('/').map(encodeURIComponent).join('/')}`;

  return { searchModels, repoDetail, repoFiles, fileUrl };
}
