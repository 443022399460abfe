/*
 * Keeps the address for catalogue updates, checks it, and asks the library to update from it.
 * After an answered update both the pack list and the catalogue details are loaded anew, since
 * either may have changed. The outcome is reduced to a small set of states, which updateText turns
 * into words for the user.
 */
import { tx } from '@lumivane/core/i18n';
import { create } from 'zustand';
import { preference } from '../../kit/preferences/index.ts';
import { useInstrumentBrowser } from './browser.ts';
import { reloadLibrary } from './library.ts';
import { callLibrary } from './port.ts';

const LONGEST_ADDRESS = 2000;

export type AddressFault = 'https' | 'long';

/** What is wrong with an address for updates. None means that only the built-in catalogue counts. */
export function addressFault(text: string): AddressFault | null {
  const address = text.trim();
  if (address === '') return null;
  // The limit itself still passes: 2000 characters are accepted, 2001 are too long.
  if (address.length > LONGEST_ADDRESS) return 'long';
  // The URL constructor throws on text it can't parse, so canParse comes first; such text ends up
  // with no protocol and counts as an https fault.
  const { protocol, hostname } = URL.canParse(address) ? new URL(address) : { protocol: '', hostname: '' };
  return protocol === 'https:' && hostname !== '' ? null : 'https';
}

/** One more than the longest, so that one that is too long shows its fault instead of being cut. */
export const ADDRESS_ROOM = LONGEST_ADDRESS + 1;

/**
 * What was stored is checked by the same rule as typed text, so a faulty address is not taken over
 * from storage.
 */
export const catalogAddress = preference<string>('music-catalogue', '', (stored) =>
  typeof stored === 'string' && addressFault(stored) === null ? stored : undefined,
);

interface CatalogSign {
  officialKeys: number;
  trustedKeys: number;
}

/** Whose signatures the host takes for updates. */
export const useCatalogSign = create<{ sign: CatalogSign | null }>()(() => ({ sign: null }));

const countOf = (value: unknown): number => (Array.isArray(value) ? value.length : 0);

export async function loadCatalogInfo(): Promise<void> {
  const answer = await callLibrary('catalog');
  // After a failure both stores keep what they had.
  if (!answer.ok) return;
  const { serial, version, source, packs, officialKeys, trustedKeys } = answer.result;
  useInstrumentBrowser.setState({ catalog: { serial, version, source, packs } });
  useCatalogSign.setState({ sign: { officialKeys: countOf(officialKeys), trustedKeys: countOf(trustedKeys) } });
}

export interface UpdateResult {
  state: 'none' | 'updated' | 'current' | 'offline' | 'rejected' | 'failed';
  version?: string;
  reason?: string;
}

const STATES: Record<string, UpdateResult['state']> = {
  updated: 'updated',
  'up-to-date': 'current',
  offline: 'offline',
  rejected: 'rejected',
};

/** Asks the saved address for a newer catalogue. */
export async function checkCatalogUpdate(): Promise<UpdateResult> {
  const url = catalogAddress.get();
  if (url === '') return { state: 'none' };
  const answer = await callLibrary('updateCatalog', { url });
  if (!answer.ok) {
    // The bare code is kept for `unsupported` because updateText compares the reason with it;
    // other errors give their message, or the code if that is empty.
    const { code, message } = answer.error;
    return { state: 'failed', reason: code === 'unsupported' ? code : message || code };
  }
  await Promise.all([reloadLibrary(), loadCatalogInfo()]);
  const { result, version, reason } = answer.result;
  // A result that the table doesn't know counts as failed.
  return { state: STATES[result] ?? 'failed', version, ...(reason && { reason }) };
}

/** Without an address for updates only the catalogue that comes with the engine counts. */
export async function returnToBuiltIn(): Promise<void> {
  // Awaited first, so that the reload reads the catalogue as it is after the switch.
  await callLibrary('updateCatalog', { url: '' });
  await Promise.all([reloadLibrary(), loadCatalogInfo()]);
}

export function updateText({ state, version = '', reason = '' }: UpdateResult): string | null {
  switch (state) {
    case 'none':
      return null;
    case 'updated':
      return tx('已更新到 {v}', { v: version });
    case 'current':
      return tx('已是最新');
    case 'offline':
      return tx('没能连上：{r}', { r: reason });
    case 'rejected':
      return tx('更新被拒绝：{r}', { r: reason });
    case 'failed':
      return reason === 'unsupported' ? tx('当前版本不支持在线更新') : tx('检查失败：{r}', { r: reason });
  }
}
