/*
 * Starts the phone app's side of the computer connection: it listens for remote links, renews the
 * connection when the page is shown again and lends the computer's query vectors to the search. A
 * link either pairs, with bots or with a computer, or opens the computer's place and perhaps a
 * chat there.
 */
import { tx } from '@lumivane/core/i18n';
import { cleanErrorText, setAppMode, useAppStore } from '../../frame/app/index.ts';
import type { Platform } from '../../kit/platform/index.ts';
import { connectQueryVectors } from '../../library/search/index.ts';
import {
  beginComputer,
  comeCloser,
  connectComputer,
  pairWith,
  pickChat,
  useComputer,
  zarizePlace,
} from './connection.ts';
import { remoteQueryVector } from './host.ts';
import { readRemoteLink } from './links.ts';

const app = useAppStore.getState;

function showComputer(): void {
  zarizePlace.set('computer');
  setAppMode('zarize');
  app().patch({ screen: 'library' });
}

/**
 * Tries the addresses in order and stops at the first that pairs. An error starting with
 * `invalid:` ends the loop early; otherwise the last one is shown.
 */
async function pairBots({ botLinks }: Platform, urls: string[], code: string): Promise<void> {
  let problem = '';
  for (const addr of urls) {
    try {
      const { name } = await botLinks!.pair(addr, code);
      return app().showToast(tx('已连接「{name}」', { name }));
    } catch (error) {
      problem = cleanErrorText(error);
      if (problem.startsWith('invalid:')) break;
    }
  }
  // Drops the leading kind, so `invalid: wrong code` is shown as `wrong code`.
  app().showToast(problem.replace(/^[a-z]+: */, ''));
}

async function follow(address: string, platform: Platform): Promise<void> {
  const link = readRemoteLink(address);
  if (!link) return;
  if ('code' in link && app().mode === 'bot' && platform.botLinks) return pairBots(platform, link.urls, link.code);
  showComputer();
  if ('code' in link) return pairWith(link.urls, link.code);
  await beginComputer();
  // The chat is the part after the first `::`, so `a::b` picks `b`, and a link without `::` picks
  // none.
  const [, chat] = link.chat?.split('::') ?? [];
  if (chat) pickChat(chat);
  if (useComputer.getState().pane?.k !== 'ok') await connectComputer();
}

/** What the phone app's page does from its start on. */
export function startPhoneApp(platform: Platform): void {
  platform.onRemoteLink!((address) => void follow(address, platform));
  document.addEventListener('visibilitychange', () => document.hidden || void comeCloser());
  connectQueryVectors(async (query) => {
    await beginComputer();
    return remoteQueryVector(useComputer.getState().pairing ?? null, query);
  });
}
