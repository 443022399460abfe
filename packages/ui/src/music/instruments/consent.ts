import type { InstallPlan, LibraryTerms } from '@lumivane/core/music';
import { type Consent, useInstrumentBrowser } from './browser.ts';

const { getState: get, setState: set } = useInstrumentBrowser;

const open: Consent[] = [];

/**
 * Shows a pack's terms and resolves to their id, or to null when the user does not agree. Only this id is ever sent as
 * accepted. Several are asked one after the other.
 */
export function askConsent(
  pack: string,
  terms: LibraryTerms,
  { name, downloadBytes, downloads }: Partial<Pick<InstallPlan, 'name' | 'downloadBytes' | 'downloads'>> = {},
): Promise<string | null> {
  const { names = { zh: pack, en: pack }, downloadSize = 0 } = get().packs[pack] ?? {};
  return new Promise((resolve) => {
    const consent: Consent = {
      pack,
      name: name ?? names,
      license: terms.license,
      terms,
      downloadBytes: downloadBytes ?? downloadSize,
      from: downloads?.[0]?.from,
      answer(agreed) {
        open.splice(open.indexOf(consent), 1);
        set({ consent: open[0] ?? null });
        resolve(agreed ? terms.termsId : null);
      },
    };
    open.push(consent);
    set({ consent: open[0] });
  });
}
