/*
 * Produces the prompt parts that depend on the computer and on where the conversation runs:
 * system, shell and date, the command sandbox, and the folder of a chat without a project.
 * computerLines is embedded in the base prompts, while sandboxLine and quickLine are sections of
 * their own that return an empty string when they do not apply. Settings and folders are read on
 * each call, so a prompt reflects the state at the time it is built.
 */
import { join, resolve } from 'node:path';
import { todayText } from '@lumivane/ai/plan';
import { mt } from '@lumivane/core/i18n';
import { getFolder } from '@lumivane/runtime';
import { commandShellName, sandboxSettings } from '../../commands/index.ts';
import { currentVaultRoot } from '../../library/index.ts';
import { isInside } from '../../workspace/index.ts';

const systemNames: Partial<Record<NodeJS.Platform, string>> = { darwin: 'macOS', win32: 'Windows' };

/** Holds the date but no time, so that a provider's prompt cache lasts. Pi itself tells in which shell its commands run. */
export function computerLines(onPi = false): string {
  const system = systemNames[process.platform] ?? 'Linux';
  // The fragment brings its own leading punctuation, so leaving it empty on Pi still gives a
  // complete line, such as "System: macOS".
  const shell = onPi ? '' : mt(`，命令由 ${commandShellName()} 运行`, `; commands run in ${commandShellName()}`);
  return mt(`系统：${system}${shell}\n今天是 ${todayText()}。`, `System: ${system}${shell}\nToday is ${todayText()}.`);
}

export function sandboxLine(onPi = false): string {
  const { on, net } = sandboxSettings();
  if (!on) return '';
  // All of Pi runs inside it, its commands too.
  const wayOut = onPi
    ? mt(
        '命令不能离开沙箱：确实需要时，把命令告诉用户，由用户自己运行。',
        'Commands cannot leave the sandbox: when one really must, give it to the user to run.',
      )
    : mt(
        '确实需要离开沙箱时，带 disable_sandbox: true 重新运行那条命令，会先问用户。',
        'When a command really must leave the sandbox, run it again with disable_sandbox: true, which asks the user first.',
      );
  // The text starts with its own blank line, which sets the heading apart from whatever precedes
  // it. Without network access, two more fragments appear in each language: with net false the
  // English reads "Global installs, downloads and changes", otherwise "Global installs and
  // changes".
  return mt(
    `

# 命令沙箱
沙箱开着：bash 只能写项目文件夹、临时目录和常见的包管理器缓存，读不到本应用保存的登录信息和密钥${net ? '' : '，也不能联网（只能连这台电脑）'}。全局安装、改项目以外的文件${net ? '' : '、下载'}都会被拦住，报错类似 "Operation not permitted"。${wayOut}在项目里能做的事，就留在沙箱里做。`,
    `

# Command sandbox
The sandbox is on: bash can write only to the project folder, temporary folders and the usual package-manager caches, and cannot read the logins and keys that this application stores${net ? '' : ', nor reach the network (only this computer)'}. Global installs${net ? '' : ', downloads'} and changes to files outside the project are blocked, with errors such as "Operation not permitted". ${wayOut} Whatever can be done inside the project stays inside the sandbox.`,
  );
}

/** Where chats without a project get a folder each. It is not synced. */
export const quickRoot = (): string => resolve(join(currentVaultRoot() ?? getFolder('userData'), '.vibe', 'files'));

export function quickLine(root: string): string {
  // The empty root has to be ruled out first: resolve('') gives the process's working directory,
  // which would then be tested as if it were the chat's folder. A root outside quickRoot belongs
  // to a real project and gets no section.
  if (!root || !isInside(resolve(root), quickRoot())) return '';
  return mt(
    `

# 这段聊天没有项目
上面的项目文件夹是应用专门为这段聊天准备的，一开始是空的。用户可能不懂编程和命令行，所以用平常的话说明你在做什么。你做出的文件都放在这个文件夹里；最后告诉用户文件名，以及点右上角的文件夹按钮就能打开它。除非用户明确要求，不要动这个文件夹以外的文件。`,
    `

# This chat has no project
The project folder above is one that the application set aside for this chat; it starts out empty. The user may not know programming or the command line, so explain what you do in plain words. Put every file you make into this folder, and at the end tell the user the file names and that the folder button at the top right opens it. Do not touch files outside this folder unless the user explicitly asks.`,
  );
}
