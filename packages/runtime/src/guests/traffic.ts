// What a guest browser sends and receives: requests, logins, downloads and cookies.
import { join } from 'node:path';
import type { Fields, Instance } from '../browser/index.ts';
import { type OwnGuest, withoutSignIn } from './guest.ts';
import type { GuestCookie, GuestDialog, GuestDownload, GuestSessionOptions, GuestVerdict } from './types.ts';

/**
 * Finds the guest that a frame belongs to; undefined where there is none.
 */
type OfFrame = (frameId: string) => OwnGuest | undefined;

/** Hears where a page that nobody has asked for is going, and whether it may. Without an address it goes nowhere. */
export type Stranger = (url: string, method: string) => Promise<boolean>;

/** Answers every paused request. The first one of a stranger waits for its verdict. */
export function followRequests(
  browser: Instance,
  { judge }: GuestSessionOptions,
  ofFrame: OfFrame,
  strangers: ReadonlyMap<string, Stranger>,
) {
  // Nobody waits for these orders, and one that the browser refuses is dropped.
  const send = (method: string, params: Fields) => void browser.send(method, params).catch(() => {});

  // The stranger's verdict comes first, and if it is no, `judge` is not asked. Addresses other
  // than http and https pass without `judge`.
  async function verdictOn({ request, frameId, resourceType: type }: Fields): Promise<GuestVerdict> {
    const { url, urlFragment = '', method, headers } = request;
    const meet = strangers.get(frameId);
    // The protocol gives the fragment apart from the address, so it is joined on again. Anything
    // but a document is reported without an address.
    if (meet && !(await meet(type === 'Document' ? url + urlFragment : '', method))) return false;
    if (!judge || !/^https?:/.test(url)) return true;
    const own = ofFrame(frameId);
    const isMainFrame = type === 'Document' && own?.targetId === frameId;
    // The Referer header stands in where the guest's frames know no address, but not for a main
    // frame, whose source then stays empty.
    const sourceUrl = own?.frames.urlOf(frameId, type === 'Document') || (isMainFrame ? '' : (headers.Referer ?? ''));
    return judge({ url, method, type, guest: own?.guest, sourceUrl, isMainFrame });
  }

  // The request stays paused until `respond` is called. Without a guest nobody could be asked, so
  // the login is cancelled at once.
  function askForLogin({ requestId, frameId, authChallenge }: Fields): void {
    const respond = (authChallengeResponse: Fields) =>
      send('Fetch.continueWithAuth', { requestId, authChallengeResponse });
    const own = ofFrame(frameId);
    if (!own) {
      respond({ response: 'CancelAuth' });
      return;
    }
    const dialog: GuestDialog = {
      ...{ kind: 'login', url: authChallenge.origin, message: authChallenge.realm, preset: '' },
      answer(accepted, username, password) {
        stopWaiting();
        respond(accepted ? { response: 'ProvideCredentials', username, password } : { response: 'CancelAuth' });
        own.tell('dialogClosed', dialog);
      },
    };
    // Must be set before the dialog is told, since a listener may answer at once and `answer`
    // calls `stopWaiting`. If the guest moves on first, the login is cancelled and the dialog
    // reported as closed.
    const stopWaiting = own.guest.on('navigated', () => dialog.answer(false));
    own.tell('dialog', dialog);
  }

  return async (method: string, params: Fields): Promise<void> => {
    if (method === 'Fetch.authRequired') return askForLogin(params);
    const { requestId } = params;
    // An error counts as a yes; otherwise the request would stay paused for good.
    const verdict = await verdictOn(params).catch((error) => {
      console.error(error);
      return true;
    });
    if (verdict === true) send('Fetch.continueRequest', { requestId });
    else if (verdict === false) send('Fetch.failRequest', { requestId, errorReason: 'BlockedByClient' });
    else {
      const responseHeaders = [{ name: 'Content-Type', value: verdict.type }];
      const body = Buffer.from(verdict.body);
      send('Fetch.fulfillRequest', { requestId, responseCode: 200, responseHeaders, body });
    }
  };
}

/**
 * Turns the browser's download events into `GuestDownload` objects. An entry stays in `running`
 * from its first event to its final state, and `ended` is resolved from there.
 */
export function followDownloads(
  browser: Instance,
  folder: string,
  ofFrame: OfFrame,
  tell: (one: GuestDownload) => void,
) {
  type End = Awaited<GuestDownload['ended']>;
  const running = new Map<string, { download: GuestDownload; end(how: End): void; isCancelled: boolean }>();

  function begin({ guid, frameId, url, suggestedFilename: name }: Fields): void {
    const { promise: ended, resolve: end } = Promise.withResolvers<End>();
    function cancel(): void {
      // Noted before the order goes out, so that the final event can be told from a broken
      // transfer.
      entry.isCancelled = true;
      browser.send('Browser.cancelDownload', { guid }).catch(() => {});
    }
    const download: GuestDownload = {
      guest: ofFrame(frameId)?.guest,
      url: withoutSignIn(url),
      name,
      file: join(folder, guid),
      cancel,
      ended,
    };
    const entry = { download, end, isCancelled: false };
    // Entered before `tell`, so that the download already counts as running when listeners hear of
    // it.
    running.set(guid, entry);
    tell(download);
    // A listener must set `onProgress` during `tell`; one set later comes too late.
    if (!download.onProgress) cancel();
  }

  return {
    hear(method: string, params: Fields): void {
      if (method === 'Browser.downloadWillBegin') begin(params);
      // The event that begins a download carries no state, so it ends here. Unknown downloads are
      // passed over.
      const entry = params.state ? running.get(params.guid) : undefined;
      if (!entry) return;
      entry.download.onProgress?.(params.receivedBytes, params.totalBytes);
      if (params.state === 'inProgress') return;
      running.delete(params.guid);
      // The browser calls a broken transfer cancelled too.
      entry.end(params.state === 'completed' ? 'completed' : entry.isCancelled ? 'cancelled' : 'interrupted');
    },
    isRunning: () => running.size > 0,
    // The entries stay, and a final event may still come for them, but a promise settles only once
    // and `interrupted` stands.
    interrupt(): void {
      for (const { end } of running.values()) end('interrupted');
    },
  };
}

/**
 * Other values, such as `unspecified`, find no entry and leave `sameSite` undefined.
 */
const SAME_SITE: Record<string, GuestCookie['sameSite']> = { strict: 'Strict', lax: 'Lax', no_restriction: 'None' };

export function cookieFromHelper(cookie: Fields): GuestCookie {
  // A session cookie has no expiration date and gets -1, which `cookieToSet` leaves out again.
  const { name, value, domain, path, httpOnly, secure, expirationDate: expires = -1, partitionKey } = cookie;
  return { name, value, domain, path, httpOnly, secure, expires, partitionKey, sameSite: SAME_SITE[cookie.sameSite] };
}

/** A cookie of one host is given by its address: with a domain it would widen to the subdomains. */
export function cookieToSet(cookie: GuestCookie): Fields {
  const { name, value, domain, httpOnly, secure, sameSite, expires, partitionKey } = cookie;
  const path = cookie.path || '/';
  const url = `${secure ? 'https' : 'http'}://${domain.replace(/^\./, '')}${path}`;
  return {
    ...{ name, value, url, path, httpOnly, secure, sameSite, partitionKey },
    ...(domain.startsWith('.') && !name.startsWith('__Host-') && { domain }),
    ...(expires > 0 && { expires }),
  };
}
