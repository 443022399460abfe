import { tx } from '@lumivane/core/i18n';

const full = () => tx('磁盘满了，请腾出一些空间');
const forbidden = () => tx('没有访问的权限，请检查文件和文件夹的权限');

/** What the system's error codes mean to a person. */
const faults: Record<string, () => string> = {
  ENOSPC: full,
  EDQUOT: full,
  EFBIG: () => tx('这个磁盘放不下这么大的文件'),
  EROFS: () => tx('磁盘是只读的，请检查它是否被写保护或需要修复'),
  EACCES: forbidden,
  EPERM: forbidden,
  EIO: () => tx('磁盘读写出错，请检查它是否还连着'),
  EBUSY: () => tx('文件正被别的程序占用，请先关掉那个程序'),
  ECONNRESET: () => tx('窗口和主程序断开了一下，不知道有没有做完，请看一看'),
  ENAMETOOLONG: () => tx('名字太长了，请换一个短一些的'),
};

/** An error's text as people should read it: without what the page channel puts before it, and in their language. */
export function cleanErrorText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  return text
    .replace(/^Error invoking remote method(?: '[^']*')?: /, '')
    .replace(/^Error: /, '')
    .replace(/^No handler for [\w:-]+\.$/, () => tx('这个功能没能启动'))
    .replace(/\b(E[A-Z]+): [a-z /-]+, \w+(?: '.*')?/, (raw, code) => faults[code]?.() ?? raw);
}
