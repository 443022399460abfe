/*
 * Checks when the allow field of the permissions section sends its rule. A mocked `permRules`
 * stands in for the platform, so its calls show each read and each change.
 */
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, vi } from 'vitest';
import { useAppStore } from '../../../frame/app/index.ts';
import type { Platform } from '../../../kit/platform/index.ts';
import { ZarizePermsSection } from './ZarizePermsSection.tsx';

it('adds no half of a rule while its words are looked up in another window', async () => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  const permRules = vi.fn(async () => ({ deny: [], ask: [], allow: [] }));
  useAppStore.setState({ platform: { agent: { permRules } } as unknown as Platform });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  await act(async () => root.render(<ZarizePermsSection />));
  const field = document.querySelector<HTMLInputElement>('.perm-rules.allow input')!;
  field.focus();
  // `setRangeText` bypasses the `value` setter that React tracks, so the `input` event that
  // follows counts as a real change.
  field.setRangeText('Bash');
  await act(async () => field.dispatchEvent(new InputEvent('input', { bubbles: true })));
  // This `focusout` comes while the field is still the document's active element, as when the
  // whole window loses focus. The one call expected next is the read at mount.
  await act(async () => field.dispatchEvent(new FocusEvent('focusout', { bubbles: true })));
  expect(permRules).toHaveBeenCalledTimes(1);
  await act(async () => field.blur());
  expect(permRules).toHaveBeenLastCalledWith({ op: 'add', list: 'allow', rule: 'Bash' });
  act(() => root.unmount());
});
