/*
 * Turns the error codes of the music library into a sentence for the user and a list of actions
 * that may help. A code picks its entry in one table, which reads what it needs from the error and
 * from what the caller knows of the circumstances. A code without an entry gets a general sentence
 * that names the code and offers a retry. The plain text and the toast go through the same lookup,
 * so their wording can't drift apart.
 */
import { tx } from '@lumivane/core/i18n';
import type { LibraryError } from '@lumivane/core/music';
import { useAppStore } from '../../frame/app/index.ts';
import { sizeText } from '../../frame/updates/index.ts';

export type ErrorAction =
  'retry' | 'location' | 'clean' | 'reveal' | 'homepage' | 'forget' | 'wholePack' | 'consent' | 'openPage';

interface Circumstances {
  /** The host tries again by itself. */
  retrying?: boolean;
  /** Bytes that cleaning would free. */
  reclaimable?: number;
}

interface ErrorView {
  text: string;
  /** What helps, the best first. */
  actions: ErrorAction[];
}

const isNumber = (value: unknown): value is number => typeof value === 'number';
/**
 * Falsy entries drop out, so an entry can write `condition && 'action'` in place. The order of the
 * rest is kept, as it ranks the actions.
 */
const view = (text: string, ...actions: (ErrorAction | false | undefined | null | '')[]): ErrorView => ({
  text,
  actions: actions.filter((action) => !!action) as ErrorAction[],
});

const VIEWS: Record<string, (error: LibraryError, about: Circumstances) => ErrorView> = {
  network: (_, { retrying }) => view(retrying ? tx('等待重试') : tx('网络中断'), 'retry'),
  disk({ detail = {} }, { reclaimable = 0 }) {
    // The first of these fields that holds a number counts, even a 0. With only `shortBytes: 5e6`
    // the sentence says that 5 MB are lacking.
    const short = [detail.missingBytes, detail.shortBytes, detail.short].find(isNumber);
    const text = short === undefined ? tx('空间不够') : tx('空间不够，还差 {n}', { n: sizeText(short) });
    return view(text, 'location', reclaimable > 0 && 'clean');
  },
  io: ({ detail }) => view(tx('写不进去'), typeof detail?.path === 'string' && 'reveal', 'location'),
  source_gone: ({ homepage }) => view(tx('原地址已失效'), homepage && 'homepage'),
  source_changed: ({ homepage }) => view(tx('文件和上次核对的不一致'), homepage && 'homepage', 'forget'),
  no_instrument_list({ detail = {} }) {
    const { wholePackBytes } = detail;
    const text = isNumber(wholePackBytes)
      ? tx('这个包没有逐件名单，只能整包装（{n}）', { n: sizeText(wholePackBytes) })
      : tx('这个包没有逐件名单，只能整包装');
    return view(text, 'wholePack');
  },
  integrity: () => view(tx('文件损坏'), 'retry'),
  consent_required: () => view(tx('要先同意它的条款'), 'consent'),
  manual_download: ({ pageUrl, homepage }) => view(tx('这个包要自己下载'), (pageUrl ?? homepage) && 'openPage'),
  no_source: ({ pageUrl, homepage }) => view(tx('还没有可以下载它的地方'), (pageUrl ?? homepage) && 'openPage'),
  engine_too_old: () => view(tx('需要更新的引擎版本')),
  not_in_catalog: () => view(tx('这里没有能用的音色')),
  not_found: () => view(tx('找不到了')),
  not_installed: () => view(tx('还没有安装')),
  incomplete: () => view(tx('内容不全')),
  unverified: () => view(tx('未能核对')),
  conflict: () => view(tx('现在有别的操作在用它'), 'retry'),
  protected: () => view(tx('这个文件夹不能放乐器库')),
  engine: () => view(tx('音乐引擎没有连上'), 'retry'),
  no_library: () => view(tx('音乐引擎没有连上'), 'retry'),
  no_project: () => view(tx('先打开一个工程')),
  unsupported: () => view(tx('这个引擎没有这项功能')),
};

/** What the user reads of a refusal, and what can be done about it. */
export function libraryErrorView(error: LibraryError, about: Circumstances = {}): ErrorView {
  // Only own keys count: the code `toString` would otherwise reach the method that objects
  // inherit, and the caller would get a string instead of a view.
  const known = Object.hasOwn(VIEWS, error.code) ? VIEWS[error.code] : undefined;
  return known?.(error, about) ?? view(tx('没有做成：{reason}', { reason: error.code }), 'retry');
}

/** Whether it may work now without any other choice: the line is back, or the user has made room. */
export const mayRetry = (error: LibraryError): boolean =>
  error.code === 'disk' || error.code === 'io' || libraryErrorView(error).actions.includes('retry');

export const libraryErrorText = (error: LibraryError): string => libraryErrorView(error).text;

export const showLibraryError = (error: LibraryError): void =>
  useAppStore.getState().showToast(libraryErrorText(error));
