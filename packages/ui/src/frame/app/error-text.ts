import { inOwnLanguage, mt, tx } from '@lumivane/core/i18n';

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

/** The same where it matters which file it is. */
const faultsOf: Record<string, () => string> = {
  ENOENT: () => tx('文件不在了（可能被移动或删除）'),
  EEXIST: () => tx('已经有同名的文件或文件夹'),
};

/** What is saved is first written under such a name, which nobody knows: without it, it is the folder that is gone. */
const TEMPORARY = /^(.+)[\\/]\.[^\\/]+\.partial$/s;

function explainFault(raw: string, code: string, path?: string): string {
  const folder = code === 'ENOENT' && TEMPORARY.exec(path ?? '')?.[1];
  if (folder) return [tx('找不到这个文件夹'), folder].join(tx('：'));
  const fault = faultsOf[code]?.();
  return faults[code]?.() ?? (fault ? [fault, path].filter(Boolean).join(tx('：')) : raw);
}

const offline = () => tx('没有网络，请检查网络连接');
const silent = () => tx('对方没有回应，请检查地址和网络');

/** Why nothing was reached, by the code that ends such a text. */
const unreached: Record<string, () => string> = {
  ECONNREFUSED: () => tx('对方拒绝了连接，请检查地址和端口'),
  ECONNRESET: () => tx('连接中途断了，请再试一次'),
  ENOTFOUND: () => tx('找不到这个地址，请检查地址和网络'),
  EAI_AGAIN: offline,
  ENETDOWN: offline,
  ENETUNREACH: offline,
  EHOSTUNREACH: silent,
  ETIMEDOUT: silent,
};

function explainCode(code: string): string {
  const reason = unreached[code]?.();
  return reason ? mt(`${code}（${reason}）`, `${code} (${reason})`) : code;
}

/** An error's text as people should read it: without what the page channel puts before it, and in their language. */
export function cleanErrorText(error: unknown): string {
  const text = error instanceof Error ? error.message : String(error);
  const said = text.replace(/^Error invoking remote method(?: '[^']*')?: /, '').replace(/^Error: /, '');
  return inOwnLanguage(said)
    .replace(/^No handler for [\w:-]+\.$/, () => tx('这个功能没能启动'))
    .replace(/\b(E[A-Z]+): [a-z /-]+, \w+(?: '(.*)')?/, explainFault)
    .replace(/\bE[A-Z_]+$/, explainCode);
}
