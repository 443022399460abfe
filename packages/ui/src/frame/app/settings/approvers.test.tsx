/*
 * Mounts the whole settings dialog once for each kind of device and checks which of two checkboxes
 * can be changed. One section is open to everyone, the other is registered with approversOnly. The
 * right goes into the app store as part of the platform, and the result is read back from the DOM.
 */
import type { DevicePerm } from '@lumivane/core/device-rights';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, it, onTestFinished, vi } from 'vitest';
import type { Platform } from '../../../kit/platform/index.ts';
import { useAppStore } from '../app-store.ts';
import { registerSettingsPage, registerSettingsSection } from './registry.ts';
import { SettingsPage } from './SettingsPage.tsx';

// Hoisted code runs before the imports are evaluated, so modules that look for these globals while
// loading already find them.
vi.hoisted(() => {
  vi.stubGlobal('IS_REACT_ACT_ENVIRONMENT', true);
  vi.stubGlobal('matchMedia', () => new EventTarget());
});

const section = (id: string) => ({ page: 'own', id, component: () => <input type="checkbox" name={id} /> });
registerSettingsPage({ id: 'first', label: () => 'First', icon: () => null, order: 0 });
registerSettingsPage({ id: 'own', label: () => 'Own', icon: () => null, order: 1 });
registerSettingsSection(section('free'));
registerSettingsSection({ ...section('guarded'), approversOnly: true });

it.each<[DevicePerm | undefined, string[]]>([
  ['operate', ['free']],
  ['approve', ['free', 'guarded']],
  [undefined, ['free', 'guarded']],
])('lets a device with the right %s change %j, and says why not the rest', async (perm, open) => {
  // Without a right there is no viaRemote at all, and such a page may change everything.
  const platform = (perm ? { viaRemote: { perm } } : {}) as unknown as Platform;
  useAppStore.setState({ platform, settingsPage: 'own' });
  const root = createRoot(document.body.appendChild(document.createElement('div')));
  // Unmounting empties the container, so the next case's document-wide queries don't find these
  // inputs.
  onTestFinished(() => act(() => root.unmount()));
  await act(async () => root.render(<SettingsPage />));
  expect(document.activeElement?.textContent).toBe('Own');
  // The guarded checkbox has no disabled attribute of its own; the disabled fieldset around it
  // keeps it from matching :enabled.
  expect([...document.querySelectorAll<HTMLInputElement>('input:enabled')].map(({ name }) => name)).toEqual(open);
  expect(document.body.textContent?.includes('这台设备不能改这些设置')).toBe(open.length === 1);
});
