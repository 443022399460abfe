/*
 * Renders the connector rows alone, against a stubbed host that reports the connectors `mail` and
 * `web`, and checks which list comes back through `onChange` when a switch is pressed.
 */
import type { BotTools } from '@lumivane/core/bots';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { ConnectorRows } from './ConnectorRows.tsx';

vi.hoisted(() => vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true));

it('lets a bot use no connector that was left out, also when that one is switched off just now', async () => {
  const rpc = async () => ({ mcp: ['mail', 'web'] });
  useAppStore.setState({ platform: { bots: { rpc, on: () => () => {} } } as unknown as Platform });
  const place = document.createElement('div');
  let tools: BotTools = {};
  const show = () =>
    act(async () => root.render(<ConnectorRows botId="b" tools={tools} onChange={(next) => (tools = next)} />));
  const root = createRoot(place);
  // `bank` was left out as well.
  tools = { mcp: ['mail'] };
  await show();
  await act(async () => [...place.querySelectorAll<HTMLElement>('[role="switch"], input')].at(-1)!.click());
  // The list stays explicit although it now names both connectors that the host reports. `bank`,
  // which the host doesn't report at the moment, therefore remains outside it.
  expect(tools).toEqual({ mcp: ['mail', 'web'] });
  await act(async () => root.unmount());
});
