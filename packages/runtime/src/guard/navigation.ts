import type { Protocol, ProtocolEvent } from '../browser/index.ts';
import { fromPageAddress } from '../server/index.ts';
import { frameTree } from './frames.ts';
import { mainNavAllowed, subFrameNavAllowed } from './rules.ts';

/** Holds back each document that the page or one of its frames asks for, until the guard has seen it. */
export function guardSession(protocol: Protocol, session: string): Promise<unknown>[] {
  return [
    protocol.send('Fetch.enable', { patterns: [{ resourceType: 'Document' }] }, session),
    protocol.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: true, flatten: true }, session),
  ];
}

/** Keeps a page and its frames where they belong; a refused navigation leaves the page as it was. */
export function guardNavigation(protocol: Protocol, page: string, first: string): (event: ProtocolEvent) => void {
  const frames = frameTree(page);
  let current = '';

  const decide = (frame: string, address: string) => {
    const target = fromPageAddress(address);
    if (frame !== page) return subFrameNavAllowed(current, frames.chain(frame), target);
    return current === '' ? address.startsWith(first) : mainNavAllowed(current, target);
  };

  return ({ method, params, sessionId }) => {
    switch (method) {
      case 'Fetch.requestPaused': {
        const { requestId, frameId, request } = params;
        const address = request.url + (request.urlFragment ?? '');
        const answer = decide(frameId, address)
          ? protocol.send('Fetch.continueRequest', { requestId }, sessionId)
          : protocol.send('Fetch.failRequest', { requestId, errorReason: 'Aborted' }, sessionId);
        answer.catch(() => {});
        break;
      }
      case 'Page.frameAttached':
        frames.attached(params.frameId, params.parentFrameId);
        break;
      case 'Page.frameDetached':
        if (params.reason === 'remove') frames.detached(params.frameId);
        break;
      case 'Page.frameNavigated': {
        const { id, url, urlFragment = '', unreachableUrl } = params.frame;
        // An error in place of a page leads nowhere else.
        if (id === page && unreachableUrl) break;
        const address = fromPageAddress(url + urlFragment);
        if (id === page) {
          current = address;
        } else if (subFrameNavAllowed(current, frames.chain(id), address)) {
          frames.navigated(id, address);
        } else {
          // Made without a request, such as a data address: sent away as soon as it is seen.
          protocol.send('Page.navigate', { url: 'about:blank', frameId: id }, sessionId).catch(() => {});
        }
      }
    }
  };
}
