import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { ComposerBox } from './ComposerBox.tsx';
import { setDraftText } from './drafts.ts';
import { focusComposer } from './index.ts';

it('takes the keyboard when asked, but leaves the selection of who writes there already', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  useAppStore.setState({ platform: { agent: {} } as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  const key = '.vibe::a';
  setDraftText(key, 'taken back');
  await act(async () =>
    root.render(<ComposerBox sessionKey={key} placeholder="" suggestions={[]} onPick={() => {}} onSend={() => {}} />),
  );
  const box = document.querySelector('textarea')!;
  const selected = () => [document.activeElement === box, box.selectionStart, box.selectionEnd];
  await act(async () => focusComposer(key));
  expect(selected()).toEqual([true, 10, 10]);
  box.select();
  await act(async () => focusComposer(key));
  expect(selected()).toEqual([true, 0, 10]);
  act(() => root.unmount());
});
