import { tx } from '@lumivane/core/i18n';
import { sizeText } from '../../frame/updates/index.ts';
import type { LibraryError } from './protocol.ts';

const isNumber = (value: unknown): value is number => typeof value === 'number';

const TEXTS: Record<string, (error: LibraryError) => string> = {
  network: () => tx('网络中断'),
  disk({ detail = {} }) {
    const short = [detail.missingBytes, detail.shortBytes, detail.short].find(isNumber);
    return short === undefined ? tx('空间不够') : tx('空间不够，还差 {n}', { n: sizeText(short) });
  },
  io: () => tx('读写不了这个位置'),
  source_gone: () => tx('原地址已失效'),
  source_changed: () => tx('文件和上次核对的不一致'),
  no_instrument_list({ detail = {} }) {
    const { wholePackBytes } = detail;
    return isNumber(wholePackBytes)
      ? tx('这个包没有逐件名单，只能整包装（{n}）', { n: sizeText(wholePackBytes) })
      : tx('这个包没有逐件名单，只能整包装');
  },
  integrity: () => tx('文件损坏'),
  engine_too_old: () => tx('需要更新的引擎版本'),
  no_source: () => tx('还没有可以下载乐器的地方'),
  manual_download: () => tx('这个包要自己下载'),
  not_in_catalog: () => tx('这里没有能用的音色'),
  not_found: () => tx('找不到了'),
  not_installed: () => tx('还没有安装'),
  incomplete: () => tx('内容不全'),
  conflict: () => tx('现在有别的操作在用它'),
  protected: () => tx('这个文件夹不能放乐器库'),
  engine: () => tx('音乐引擎没有连上'),
  no_project: () => tx('先打开一个工程'),
  unsupported: () => tx('这个引擎没有这项功能'),
};

/** What the user reads of a refusal. */
export function libraryErrorText(error: LibraryError): string {
  return Object.hasOwn(TEXTS, error.code) ? TEXTS[error.code](error) : tx('没有做成：{reason}', { reason: error.code });
}
