import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { REFUSALS } from '@lumivane/core/music';
import { type Refusal, refusal } from './refusal.ts';

const FILE = 'VCRUNTIME140.dll';

/** What sound needs, and a new Windows lacks until some other program brings it. Undefined where nothing is missing. */
export function missingRuntime(
  platform = process.platform,
  windows = process.env.SystemRoot ?? 'C:\\Windows',
): Refusal | undefined {
  if (platform !== 'win32' || existsSync(join(windows, 'System32', FILE))) return undefined;
  const address = `https://aka.ms/vs/17/release/vc_redist.${process.arch}.exe`;
  return refusal(
    REFUSALS.notAvailable,
    `Windows 缺少声音要用的文件 ${FILE}。请安装微软的 Visual C++ 运行库（${address}），然后重新启动 Lumivane`,
    `Windows lacks the file ${FILE}, which sound needs. Install Microsoft’s Visual C++ runtime (${address}), then start Lumivane again`,
  );
}
