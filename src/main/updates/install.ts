import { spawn } from 'node:child_process';
import { tx } from '@lumivane/core/i18n';
import { prepareBundle } from './replace-bundle.ts';

const QUIT_AFTER = 300;

interface InstallPorts {
  platform: NodeJS.Platform;
  executable: string;
  quit(): void;
}

/** Resolves when the program has really started. It outlives this one. */
function start(program: string, args: string[]): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { detached: true, stdio: 'ignore' });
    child.on('error', reject);
    child.on('spawn', () => {
      child.unref();
      resolve();
    });
  });
}

/** Hands over to the installer, which opens the application again, and quits. */
export async function install(file: string, { platform, executable, quit }: InstallPorts): Promise<void> {
  if (platform === 'win32') {
    await start(file, ['/S', '--updated', '--force-run']).catch((error) => {
      throw new Error(tx('安装包没能启动：{why}', { why: error.code ?? error.message }));
    });
  } else if (platform === 'darwin') {
    await start('/bin/bash', [await prepareBundle(file, executable)]);
  } else throw new Error(tx('这个系统不支持自动更新'));
  setTimeout(quit, QUIT_AFTER);
}
