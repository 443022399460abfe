/*
 * Connects the browser window's video grab requests to the sniffer, the tools and the runner. A
 * request names a guest by id; `jobFor` turns that, with an optional item id, into a job and a
 * session, and throws a translated message where it can't. The tools and the runner are loaded on
 * first use and then shared by the handlers.
 */
import { join } from 'node:path';
import { tx } from '@lumivane/core/i18n';
import { fetchOverProxy } from '@lumivane/downloads';
import { getFolder } from '@lumivane/runtime';
import { broadcast, handle } from '../channels/index.ts';
import { downloads } from '../downloads/index.ts';
import { viewOf } from '../guests/index.ts';
import { onLook } from '../looks/index.ts';
import { foundIn, siteSupported } from './sniff.ts';
import type { Job } from './ytdlp.ts';

export { sniff } from './sniff.ts';

async function load() {
  // Imported on demand, so that starting the app doesn't pay for modules that may not be needed.
  const [{ createTools }, { createRunner }] = await Promise.all([import('./tools.ts'), import('./runner.ts')]);
  const inData = (name: string) => join(getFolder('userData'), name);
  const tools = createTools({
    folder: inData('bin'),
    fetch: fetchOverProxy,
    report: (progress) => broadcast('grab:install', progress),
  });
  return { ...tools, ...(await createRunner({ folder: inData('grab'), tools, downloads: await downloads() })) };
}

let loading: ReturnType<typeof load> | undefined;
/**
 * The promise is kept rather than its result, so requests that arrive together share one load. A
 * second `createRunner` on the same folder would delete the work of grabs that are under way.
 */
const grabber = () => (loading ??= load());

function jobFor(id: number, itemId?: string) {
  const guest = viewOf(id)?.guest;
  if (!guest) throw new Error(tx('网页已经关了'));
  const item = foundIn(id).find((item) => item.id === itemId);
  // An id goes stale when the tab loads a new document, because the sniffer then starts a new
  // list.
  if (itemId && !item) throw new Error(tx('这个视频已经不在了，刷新网页再试'));
  const { url: referer, title } = guest.state;
  // Without an item the page's own address is the job, and yt-dlp has to find the video in it.
  const job: Job = { mode: item ? 'item' : 'page', url: item?.url ?? referer, referer, title: title || 'video' };
  // Turns away addresses such as `blob:` or `about:blank`, which can't be fetched from outside the
  // page.
  if (!/^https?:/.test(job.url)) throw new Error(tx('这个网页里没找到能下载的视频'));
  return { session: guest.session, job, item };
}

export function registerVideoGrab(): void {
  onLook(async () => (await grabber()).look());
  handle('grab:list', async (_, id) => {
    const { url = '', title = '' } = viewOf(id)?.guest.state ?? {};
    return { url, title, site: siteSupported(url), items: foundIn(id), tools: (await grabber()).tools() };
  });
  handle('grab:install', async () => {
    const { install, tools } = await grabber();
    await install();
    return tools();
  });
  handle('grab:formats', async (_, id, options) => {
    const { session, job } = jobFor(id, options?.item);
    return (await grabber()).probe(session, job);
  });
  handle('grab:download', async (_sender, id, options) => {
    const { session, job, item } = jobFor(id, options?.item);
    const { saveMedia, runYtdlp } = await grabber();
    // Not awaited: the request is answered at once, and the download list shows how the file gets
    // on.
    if (item?.kind === 'file') return void saveMedia(session, job, item);
    const { audioOnly, height } = options ?? {};
    // A height of 0, a negative one or none at all means no limit; 719.6 becomes 720.
    const limit = typeof height === 'number' && height > 0 ? Math.round(height) : undefined;
    // Its page may close long before the cookies are asked for again.
    using _ = session.keep();
    // Awaited, because `using` lets go of the session as soon as this handler returns.
    await runYtdlp(session, { ...job, audioOnly: Boolean(audioOnly), height: limit });
  });
}
