/*
 * Renders the bar and the usage menu of one hub conversation and compares the buttons offered in a
 * window with those on a phone. The session is the same in both cases, with an active goal, a held
 * message and some context in use; only the platform differs. The stores are filled before
 * rendering, since the components read from them.
 */
import type { CatalogShell } from '@lumivane/core/channels';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { patchSession } from '../chat/index.ts';
import { useHub } from '../hub/index.ts';
import { HubBar } from './HubBar.tsx';
import { UsageMenu } from './HubMeter.tsx';

// React expects this flag wherever `act` is used and warns without it.
Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true });

it.each([
  ['a window', {}, ['暂停', '清除', '照常发送', '这一轮改用本机模型', '撤回来修改', '压缩上下文']],
  ['a phone, for which the computer does less,', { viaRemote: {} }, ['照常发送', '撤回来修改']],
])('offers %s what it can do about a conversation: %o', async (_, place, offered) => {
  const key = '.vibe::chat';
  const shell = { id: 'codex', name: 'Codex', caps: { goal: true, compact: true } } as unknown as CatalogShell;
  // The stores are shared by the whole module, so each case sets them anew and doesn't rely on the
  // one before.
  useHub.setState({ catalog: [shell] });
  useAppStore.setState({ platform: { ...place } as unknown as Platform });
  patchSession(key, {
    engine: 'harness',
    harness: { shell: 'codex' },
    goal: { objective: 'Ship it', status: 'active' },
    privacy: { key: 'hit', gate: 'held', kinds: [], block: false },
    harnessCtx: { used: 10, window: 100 },
  } as unknown as Parameters<typeof patchSession>[1]);

  const container = document.body.appendChild(document.createElement('div'));
  const root = createRoot(container);
  // Unmounting empties the container, which itself stays in the body. Otherwise the next case
  // would also count these buttons.
  onTestFinished(() => act(() => root.unmount()));
  // The async form lets pending effects and promises settle before the assertions.
  await act(async () =>
    root.render(
      <>
        <HubBar sessionKey={key} />
        <UsageMenu sessionKey={key} x={0} y={0} onClose={() => {}} />
      </>,
    ),
  );
  expect(document.body.textContent).toContain('Ship it');
  // Searches the whole document, so a menu rendered outside the container counts too. The order of
  // the buttons is checked as well.
  expect([...document.querySelectorAll('button')].map((button) => button.textContent)).toEqual(offered);
});
