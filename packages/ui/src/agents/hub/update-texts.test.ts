import { expect, it } from 'vitest';
import { updateFailureText } from './update-texts.ts';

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
