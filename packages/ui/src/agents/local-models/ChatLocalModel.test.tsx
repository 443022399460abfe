/*
 * Mounts ChatLocalModel with a stubbed local service and watches its calls to use, to tell a chat
 * that is merely out of view from one that has switched models.
 */
import { LOCAL_PROVIDER } from '@lumivane/ai/local-host';
import type { AiStatus } from '@lumivane/core/channels';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { patchSession } from '../chat/index.ts';
import { useModels } from '../models/index.ts';
import ChatLocalModel from './ChatLocalModel.tsx';

it('lets a local model go when its chat takes another one, not when the chat is out of view', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const use = vi.fn(async () => {});
  const local = { use, loading: async () => null, onChanged: () => () => {} };
  useAppStore.setState({ platform: { local } as unknown as Platform });
  // Both models have the id m, so only the provider can tell the local one apart.
  const available = [LOCAL_PROVIDER, 'cloud'].map((provider) => ({ provider, id: 'm', name: 'M' }));
  useModels.setState({ status: { available, settings: {}, effective: {} } as unknown as AiStatus });
  const chat = '.vibe::a';
  patchSession(chat, { loaded: true, model: { provider: LOCAL_PROVIDER, model: 'm' } });
  const show = async () => {
    const root = createRoot(document.createElement('div'));
    await act(async () => root.render(<ChatLocalModel sessionKey={chat} />));
    return root;
  };
  const first = await show();
  act(() => first.unmount());
  // A single call after unmounting shows that leaving the view sends no null, so the model stays
  // in use.
  expect(use.mock.calls).toEqual([[chat, 'm']]);
  await show();
  await act(async () => patchSession(chat, { model: { provider: 'cloud', model: 'm' } }));
  // Mounting again has added a call of its own, hence only the last one is compared.
  expect(use.mock.calls.at(-1)).toEqual([chat, null]);
});
