import { preference } from '../preferences/index.ts';

/** Address of the site whose folder `download` holds what is fetched on demand. While it is empty, the pages' own does. */
export const downloadSite = preference<string>('download-site', import.meta.env.VITE_SITE ?? '');

/** The address of a file or folder in the folder `download`. */
export function downloadAddress(path: string): string {
  const site = downloadSite.get();
  return new URL(`download/${path}`, site ? site.replace(/\/?$/, '/') : document.baseURI).href;
}
