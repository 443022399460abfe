import { isRecord } from '@lumivane/core/formats';
import { getLang, isLang, type Lang } from '@lumivane/core/i18n';
import { preference } from '../../kit/preferences/index.ts';

export interface TrSettings {
  /** Empty follows the interface's language. */
  trTo: Lang | '';
  trEngine: 'auto' | 'ai' | 'google';
  /** Only the translation shows. */
  trOnly: boolean;
  trDim: boolean;
  /** Resting on a paragraph with ⇧ held translates it. */
  trHover: boolean;
  /** The built-in browser offers translation. */
  trEnabled: boolean;
  /** Videos in web pages get their subtitles translated. */
  trSubs: boolean;
}

const read = (stored: Record<string, unknown>): TrSettings => ({
  trTo: isLang(stored.trTo) ? stored.trTo : '',
  trEngine: stored.trEngine === 'ai' || stored.trEngine === 'google' ? stored.trEngine : 'auto',
  trOnly: stored.trOnly === true,
  trDim: stored.trDim === true,
  trHover: stored.trHover === true,
  trEnabled: stored.trEnabled !== false,
  trSubs: stored.trSubs === true,
});

const settings = preference('translation', read({}), (stored) => (isRecord(stored) ? read(stored) : undefined));

export const getTrSettings = settings.get;
export const onTrSettings = settings.subscribe;
export const useTrSettings = settings.use;
export const patchTrSettings = (change: Partial<TrSettings>): void => settings.set({ ...settings.get(), ...change });
export const targetLanguage = (): Lang => settings.get().trTo || getLang();
