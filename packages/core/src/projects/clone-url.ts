const HOST_AS_OPTION = /^(?:https?|ssh):\/\/(?:[^/]*@)?-/i;
const LONG_FORM = /^(?:https?|ssh):\/\/[^/]+\/./i;
const SHORT_SSH_FORM = /^[\w.-]+@[a-z\d][a-z\d.-]*:[^/-]/i;
const LOCAL_FORM = /^(?:file:\/\/\/.|\/)/;

/** Whether git may be given this address: none that it could take for an option or for a program to run. */
export function cloneUrlAllowed(url: unknown, allowFile = false): url is string {
  if (typeof url !== 'string' || url.length > 2048 || /^-|[\s\0]/.test(url) || HOST_AS_OPTION.test(url)) return false;
  return LONG_FORM.test(url) || SHORT_SSH_FORM.test(url) || (allowFile && LOCAL_FORM.test(url));
}

/** A password may hold a slash; a port is no password. */
const WEB_USER = /(https?:\/\/)(?:[^\s/:@[]*:(?!\d*\/)\S*|[^\s/]*)@/gi;

/** Of every address in a text. An SSH user is no secret, and is needed to clone again. */
export const withoutCredentials = (text: string): string =>
  text.replace(WEB_USER, '$1').replace(/([a-z][a-z\d+.-]*:\/\/[^\s/:@]*):[^\s/]*@/gi, '$1@');

/** Cleans an error text that may echo the address. */
export const redactInText = (text: string, url: string): string =>
  withoutCredentials(text.replaceAll(url, () => withoutCredentials(url)));
