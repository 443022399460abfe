/*
 * Checks which line of an installer's output ends up in the failure message. The first table
 * covers permission errors, the length limit and output that tells nothing; the second covers the
 * layouts of npm's error report.
 */
import { expect, it } from 'vitest';
import { updateFailureText } from './update-texts.ts';

// A spoken denial beats a bare error code, and only for `perm`. A detail of 240 characters stays
// whole, while 241 become 239 and an ellipsis. Where only the command and an empty npm line
// remain, the heading stands alone.
it.each<[Parameters<typeof updateFailureText>[0], string]>([
  [
    { reason: 'perm', out: 'npm ERR! Permission denied, x\nEACCES y\nnpm error code EACCES' },
    '权限不够，没能更新：Permission denied, x',
  ],
  [{ reason: 'perm', out: 'npm error EPERM y\r\nnpm error code EPERM\n' }, '权限不够，没能更新：EPERM y'],
  [
    { reason: 'exit', code: 3, out: `permission denied\n${'x'.repeat(240)}` },
    `更新失败（退出码 3）：${'x'.repeat(240)}`,
  ],
  [{ reason: 'exit', code: null, out: 'x'.repeat(241) }, `更新失败（退出码 ?）：${'x'.repeat(239)}…`],
  [{ reason: 'timeout', out: '$ brew upgrade\nnpm error\n' }, '更新超时'],
])('finds the telling line of failure %#', (job, text) => expect(updateFailureText(job)).toBe(text));

// Without `command failed` the first real line is expected. With it, a line starting with an error
// name comes first, then the last thing said, then the command itself.
it.each([
  [
    'code E404|404 Not Found - GET http://r/p|404|404 tarball, folder, http url, or git url.',
    '404 Not Found - GET http://r/p',
  ],
  [
    'code ECONNREFUSED|syscall connect|errno ECONNREFUSED|FetchError: refused|    at emit|}|See help',
    'FetchError: refused',
  ],
  ['code ETARGET|notarget No matching version|notarget In most cases', 'No matching version'],
  [
    'code 1|path /p|command failed|command sh -c x|[eval]:1|^|Error: no binary|    at x||Node.js v20',
    'Error: no binary',
  ],
  ['code 2|path /p|command failed|command sh -c x|Fetching|Could not fetch', 'Could not fetch'],
  ['code 2|path /p|command failed|command sh -c x', 'command sh -c x'],
])('gives the reason of npm, not the path of its log (%#)', (report, reason) => {
  const lines = [...report.split('|'), 'A complete log of this run can be found in: /h/1-debug-0.log'];
  const out = `$ npm install\nnpm warn old\n${lines.map((line) => `npm error ${line}\n`).join('')}`;
  expect(updateFailureText({ reason: 'exit', code: 1, out })).toBe(`更新失败（退出码 1）：${reason}`);
});
