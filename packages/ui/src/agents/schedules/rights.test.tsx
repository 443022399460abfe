/*
 * Renders the task editor as a remote device would see it, once for each permission level, and
 * compares the labels of the enabled action buttons, order included.
 */
import type { ScheduledTask } from '@lumivane/core/channels';
import type { DevicePerm } from '@lumivane/core/device-rights';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { TaskEditor } from './TaskEditor.tsx';

// Hoisted so that the flag is set before the imports run; without it React warns about each act
// call.
vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));

const task = { id: 't', name: 'Mail', prompt: 'Read it', spec: { kind: 'every', minutes: 60 } };

it.each<[DevicePerm, string[]]>([
  ['view', ['取消']],
  ['operate', ['删除', '取消']],
  ['approve', ['删除', '立即运行', '取消', '保存']],
])('offers a device that may %s of a scheduled task: %j', async (perm, offered) => {
  useAppStore.setState({ platform: { viaRemote: { perm } } as unknown as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Runs even if the expectation fails, so that the next case's search of the whole document does
  // not find these buttons.
  onTestFinished(() => act(() => root.unmount()));
  await act(async () =>
    root.render(<TaskEditor task={task as unknown as ScheduledTask} projects={[]} onClose={() => {}} />),
  );
  // A button that is shown but disabled counts as not offered.
  const buttons = [...document.querySelectorAll('.modal-actions button:enabled')];
  expect(buttons.map(({ textContent }) => textContent)).toEqual(offered);
});
