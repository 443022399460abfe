import { decodeWholeAddress } from './decode-address.ts';

const longest = 56;

/** The address without what readers don't need: scheme, `www.` and a closing slash. */
const plain = (address: string): string =>
  decodeWholeAddress(address.trim())
    .replace(/^https?:\/\//i, '')
    .replace(/^www\./i, '')
    .replace(/\/$/, '');

/** A web address as readers want to see it: host and path, long ones shortened in the middle. Others have no such form. */
export function shortUrl(address: string): string {
  if (!/^https?:\/\/[^/]/i.test(address)) return '';
  const text = plain(address);
  if (text.length <= longest) return text;
  const host = text.split(/[/?#]/, 1)[0] as string;
  const tail = text.slice(-Math.max(12, longest - host.length - 2));
  return host.length > longest - 14 ? `${text.slice(0, longest - 1)}…` : `${host}/…${tail}`;
}

/** Whether a link's text is just its address again. */
export const isBareLink = (text: string, address: string): boolean =>
  text === address || plain(text).toLowerCase() === plain(address).toLowerCase();

/** A path on this computer or in the library, not an address. */
export const isLocalPath = (target: string): boolean => target !== '' && !/^(?:[a-z][\w+.-]+:|\/\/|#)/i.test(target);

export const fileName = (path: string): string => path.split(/[\\/]/).pop() || path;

const videos = /\.(?:mp4|m4v|mov|webm|mkv|ogv|avi)$/i;
export const isVideoPath = (path: string): boolean => videos.test(path.replace(/[?#].*$/, ''));

const commonFiles =
  /\.(?:md|txt|pdf|docx?|xlsx?|pptx?|csv|tsv|json|ya?ml|toml|ini|xml|html?|css|s[ac]ss|less|[cm]?[jt]sx?|vue|svelte|py|ipynb|rb|go|rs|java|kt|swift|c|h|cc|cpp|hpp|cs|php|lua|sh|bat|ps1|sql|tex|bib|log|lock|env|png|jpe?g|gif|webp|avif|svg|ico|bmp|heic|mp[34]|m4[av]|wav|flac|ogg|ogv|mov|mkv|avi|webm|srt|vtt|epub|zip|tar|gz|7z|rar|exe|dmg|apk)$/i;

/** Whether a text reads like the path of a file; whether there is one is for the view to find out. */
export function looksLikeFile(text: string): boolean {
  if (text.length > 240 || !isLocalPath(text) || /[\n\t*?"<>|{}()[\];,=]|\/\/|^[-@]/.test(text)) return false;
  const name = fileName(text);
  if (!/^[^.].*\.[a-z0-9]{1,10}$/i.test(name) || /^[\d.]+[a-z]*$/i.test(name)) return false;
  return commonFiles.test(name) || (/[\\/]/.test(text) && !/\s/.test(text));
}
