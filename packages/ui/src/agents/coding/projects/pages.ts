// What each page of the project palette shows and does.
import { tx } from '@lumivane/core/i18n';
import {
  cloneUrlAllowed,
  folderName,
  numberedFolder,
  projectFolderName,
  repositoryName,
  withoutCredentials,
} from '@lumivane/core/projects';
import { Folder, FolderGit2, FolderOpen, FolderPlus, GitFork, Link, MessageCircle } from 'lucide-react';
import { cleanErrorText, type Icon, useAppStore } from '../../../frame/app/index.ts';
import { normalizeCloneUrl, parseGithubRepo } from '../../code-hosts/index.ts';
import { addProject, chooseProjectFolder, reloadProjects } from '../../zarize/index.ts';
import { startClone } from './clones.ts';
import { agent } from './git-status.ts';
import { type PaletteRow, ranked, termsOf } from './rows.ts';
import { inFolder, separatorOf, type TypedFolder } from './use-typed-folder.ts';

/**
 * One step in the palette's stack. The name picks the builder in `viewOf`, and the query is kept
 * per page.
 */
export interface Page {
  name: 'root' | 'projects' | 'create' | 'browse' | 'clone-url' | 'clone-gh' | 'clone-dest';
  query: string;
  /** What `clone-dest` clones. */
  url?: string;
}

/**
 * A row of the list. Mouse, Enter and digit keys lead to the same `run`, so it must not depend on
 * how it was called.
 */
export interface Item {
  /**
   * Must be unique within a page, as React tells the rows apart by it. Projects use their path,
   * while actions and folders have prefixes such as `s:` and `f:`.
   */
  key: string;
  icon: Icon;
  title: string;
  sub?: string;
  tag?: string;
  dim?: boolean;
  /** With the modifier key it runs the item. */
  digit?: number;
  /** What Tab makes of the query. */
  completion?: string;
  run(): unknown;
}

export interface PageView {
  title: string;
  placeholder: string;
  items: Item[];
  /** The words that show in bold. */
  terms?: string[];
  note?: string;
  /**
   * The button beside the input. A page whose items make the whole choice has none.
   */
  main?: { label: string; disabled: boolean; run(): unknown };
}

export interface Palette {
  page: Page;
  rows: PaletteRow[];
  /**
   * Paths of listed projects whose folder is gone.
   */
  missing: string[];
  gitMissing: boolean;
  /** Where new projects go. */
  root?: string;
  /**
   * The query read as a path. On pages that take no path it is made from an empty query.
   */
  typed: TypedFolder;
  go(page: Page): void;
  setQuery(query: string): void;
  /** Closes the palette, too. */
  newChat(project: string | null): void;
}

const app = useAppStore.getState;

/**
 * Wraps a step without starting it. A rejection ends as a toast, so the palette stays open on its
 * page with the query as typed, ready for another try.
 */
const failing = (text: (reason: string) => string, step: () => Promise<unknown>) => () =>
  step().catch((error) => app().showToast(text(cleanErrorText(error))));
const adding = (step: () => Promise<unknown>) => failing((reason) => tx('添加项目失败：{reason}', { reason }), step);

/**
 * The project is saved and the list reloaded before the chat starts, so that the chat finds its
 * project there. If either fails, `newChat` isn't reached and the palette stays open.
 */
async function adopt({ newChat }: Palette, path: string): Promise<void> {
  await addProject(app().vault!.fs, path);
  await reloadProjects();
  newChat(path);
}

function rootActions({ go, gitMissing }: Palette): Item[] {
  const action = (key: string, icon: Icon, title: string, sub: string, name: Page['name']): Item => {
    // Browsing starts in the home folder; the other pages start empty.
    const run = () => go({ name, query: name === 'browse' ? '~/' : '' });
    // Without git the actions that need it stay in view but turn into a way to install it.
    // Browsing works without git and is left alone.
    const withoutGit = gitMissing && name !== 'browse' && { dim: true, tag: tx('需要 Git'), run: agent().gitInstall };
    // The spread must come last, as it replaces `run`.
    return { key, icon, title, sub, run, ...withoutGit };
  };
  return [
    action('s:create', FolderPlus, tx('新建项目'), tx('按名称新建 Git 仓库'), 'create'),
    action('s:browse', FolderOpen, tx('本地文件夹'), tx('浏览磁盘上的文件夹'), 'browse'),
    action('s:url', Link, 'Git URL', tx('从远程 URL 克隆'), 'clone-url'),
    action('s:gh', GitFork, tx('GitHub 仓库'), tx('克隆 GitHub owner/repo'), 'clone-gh'),
  ];
}

function projectItems({ rows, missing, newChat, go }: Palette, terms: string[]): Item[] {
  const items = rows.map((row): Item => {
    const tag = row.current ? tx('当前') : undefined;
    if (row.kind === 'daily') {
      return { key: 'daily', icon: MessageCircle, title: tx('日常聊天'), tag, run: () => newChat(null) };
    }
    // Dims and tags the row but leaves its `run`, so such a project can still be opened.
    const gone = missing.includes(row.path) && { dim: true, tag: tx('文件夹不在了') };
    return {
      key: row.path,
      icon: FolderGit2,
      title: row.name,
      sub: row.path,
      tag,
      run: () => newChat(row.path),
      ...gone,
    };
  });
  // Digits are given after ranking, so they follow the order on screen. With c, daily, a and b in
  // that order, c gets 1, a gets 2 and b gets 3: the daily row is tested first and doesn't raise
  // the count. From the tenth project on there is no digit.
  let count = 0;
  return [
    ...ranked(items, terms).map((item) => (item.key === 'daily' || ++count > 9 ? item : { ...item, digit: count })),
    { key: 'add', icon: FolderPlus, title: tx('添加项目'), run: () => go({ name: 'root', query: '' }) },
  ];
}

const folderItems = ({ typed, setQuery }: Palette): Item[] =>
  typed.completions.map((name) => {
    // The separator at the end makes the next lookup list what is inside: `~/` and `code` give
    // `~/code/`.
    const completion = `${typed.parent}${name}${separatorOf(typed.parent)}`;
    // Choosing a folder goes into it by changing the query. Adding it is left to the page's
    // button.
    return { key: `f:${name}`, icon: Folder, title: name, completion, run: () => setQuery(completion) };
  });

function createPage(palette: Palette): PageView {
  const name = palette.page.query.trim();
  const run = adding(async () => {
    // The project exists even when its first commit failed, so that case changes the toast and
    // nothing else.
    const { path, commitError } = await agent().createProject({ name });
    const made = { name: folderName(path) };
    app().showToast(commitError ? tx('已创建 {name}（没有首次提交）', made) : tx('已创建 {name}', made));
    // Uses the path from the answer, not the one previewed below, since the folder may have been
    // taken meanwhile.
    await adopt(palette, path);
  });
  const folder = name && projectFolderName(name);
  let count = 1;
  // Looks for the first free name for the preview. If the names for 1 and 2 are taken, it stops at
  // 3. An empty name skips the search.
  while (name && palette.typed.names.includes(numberedFolder(folder, count))) count++;
  const note = palette.root && inFolder(palette.root, numberedFolder(folder, count));
  const main = { label: tx('创建'), disabled: !name, run };
  return { title: tx('新建项目'), placeholder: tx('项目名称'), items: [], note, main };
}

function browsePage(palette: Palette): PageView {
  const { path = '', exists, begun } = palette.typed;
  const items = folderItems(palette);
  // The system's dialog would open on the computer itself, so it isn't offered to a remote page.
  // It also goes once a folder name has been begun.
  if (!app().platform?.viaRemote && !begun) {
    // A canceled dialog gives no folder, and the palette stays open.
    const run = adding(() => chooseProjectFolder().then((chosen) => chosen && palette.newChat(chosen)));
    items.unshift({ key: 'dialog', icon: FolderOpen, title: tx('选择文件夹…'), run });
  }
  // The folder is made first if need be, and the path that comes back is the one to add, not the
  // text as typed.
  const run = adding(async () => adopt(palette, (await agent().ensureDir({ path })).path));
  // The label says beforehand whether a new folder will be made.
  const main = { label: exists || !path ? tx('添加') : tx('创建并添加'), disabled: !path, run };
  return { title: tx('本地文件夹'), placeholder: '~/', items, terms: [begun.toLowerCase()], note: path, main };
}

function addressPage({ page, go }: Palette): PageView {
  const fromGithub = page.name === 'clone-gh';
  // Checks the address before asking for a destination, so a mistyped repository shows up here and
  // not in a failed clone.
  const lookUp = async () => {
    // Null when the text names no repository; the address check below then ends the step with a
    // toast.
    const named = fromGithub && parseGithubRepo(page.query);
    const url = fromGithub
      ? named && `https://github.com/${named.owner}/${named.repo}.git`
      : normalizeCloneUrl(page.query);
    if (!cloneUrlAllowed(url, true)) return app().showToast(tx('仓库名称不完整'));
    // The computer says why it clones from no folder.
    const found = fromGithub || !cloneUrlAllowed(url) ? await agent().gitLookup({ url }) : undefined;
    // Hands the reason to the wrapper's toast and keeps the page from moving on.
    if (found?.ok === false) throw new Error(found.error);
    // The repository's name is suggested as the destination, and the address travels with the page
    // because the query now holds the folder.
    go({ name: 'clone-dest', query: repositoryName(url), url });
  };
  const run = failing((reason) => tx('仓库查询失败：{reason}', { reason }), lookUp);
  return {
    title: fromGithub ? tx('GitHub 仓库') : 'Git URL',
    placeholder: fromGithub ? 'owner/repo' : 'https://…  git@…',
    items: [],
    main: { label: tx('继续'), disabled: !page.query.trim(), run },
  };
}

function destinationPage(palette: Palette): PageView {
  const { url = '' } = palette.page;
  const { path, begun } = palette.typed;
  // A path that ends in a folder name is the destination itself. One that ends at a separator is
  // the parent: `/code/` with a repository `site` gives `site` inside `/code`.
  const dest = path && (begun ? path : inFolder(path, repositoryName(url)));
  // Opens the chat once the clone has started, not when it is done; the banner in the chat shows
  // the rest.
  const run = adding(async () => palette.newChat(await startClone(url, dest ?? '')));
  // The address may contain a password or token, so the note shows it without credentials.
  return {
    title: tx('克隆到'),
    placeholder: tx('文件夹名称或路径'),
    items: folderItems(palette),
    note: `${withoutCredentials(url)}\n→ ${dest ?? '…'}`,
    main: { label: tx('克隆'), disabled: !dest, run },
  };
}

function rootPage(palette: Palette, terms: string[]): PageView {
  const items = ranked(rootActions(palette), terms);
  // Quotes the search when nothing matches, so an empty list explains itself.
  const note = items.length > 0 ? undefined : tx('没有找到「{q}」', { q: palette.page.query.trim() });
  return { title: tx('添加项目'), placeholder: tx('搜索'), items, note, terms };
}

/**
 * Builds the view from its argument and the app's state and keeps nothing between calls, so it can
 * run on each render. Work with effects belongs in the `run` functions.
 */
export function viewOf(palette: Palette): PageView {
  const terms = termsOf(palette.page.query);
  switch (palette.page.name) {
    case 'root':
      return rootPage(palette, terms);
    case 'projects':
      return {
        title: tx('在哪个项目里开新聊天？'),
        placeholder: tx('搜索'),
        items: projectItems(palette, terms),
        terms,
      };
    case 'create':
      return createPage(palette);
    case 'browse':
      return browsePage(palette);
    case 'clone-dest':
      return destinationPage(palette);
    // Both `clone-url` and `clone-gh` end here, and the builder tells them apart by name. A new
    // page name without its own case would be taken for an address page.
    default:
      return addressPage(palette);
  }
}
