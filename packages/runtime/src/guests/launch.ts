import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as sleep } from 'node:timers/promises';
import {
  AS_BYTES,
  callNobody,
  evaluate,
  type Fields,
  type Helper,
  type HelperFiles,
  hostRules,
  type Instance,
  keepPipe,
  launchWith,
  publicAddresses,
  withoutFeatures,
} from '../browser/index.ts';
import { stage } from '../windows/index.ts';
import { protectSignIns } from './sign-ins.ts';
import type { GuestSession, GuestSessionOptions } from './types.ts';

/** The browser looks at where a connection leads, so that no name or redirect gets past it. */
function publicOnlyFlags(): string[] {
  const checks = ['Checks', 'ChecksWebSockets', 'ChecksWebTransport', 'ChecksWebRTC', 'ForWorkers', 'ForNavigations'];
  const frames = ['ForSubframeNavigations', 'ForFencedFrameNavigations'];
  // Made-up hosts lie on this computer.
  const shown = publicAddresses() ?? (hostRules() && '127.0.0.0/8');
  const features = [...checks, ...frames].map((check) => `LocalNetworkAccess${check}`);
  return [
    `--enable-features=${features}`,
    '--webrtc-ip-handling-policy=disable_non_proxied_udp',
    ...(shown ? [`--ip-address-space-overrides=${shown}=public`] : []),
  ];
}

/** A file, in which no system makes a folder. */
const noCache = (profile: string) => join(profile, 'no-cache');

/** The browser reads its settings at its start, and writes them back with its own. */
async function keepNoHistory(profile: string): Promise<void> {
  const file = join(profile, 'Default', 'Preferences');
  const settings = await readFile(file, 'utf8').then(JSON.parse, () => ({}));
  settings.history = { ...settings.history, saving_disabled: true };
  settings.autofill = { ...settings.autofill, profile_enabled: false, credit_card_enabled: false };
  settings.credentials_enable_service = false;
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, JSON.stringify(settings));
  await writeFile(noCache(profile), '');
}

const GRAPHICS_MS = 5000;

/**
 * Where there is no graphics card, one thread would put each picture together. SwiftShader, which stands in for the card,
 * does it on all cores; but it is slow at drawing what is in a page.
 */
async function graphicsFlags(own: Instance): Promise<string[]> {
  if (process.platform !== 'linux') return [];
  // The flags only make it faster.
  const info = own.send('SystemInfo.getInfo').catch(() => undefined);
  const known = await Promise.race([info, sleep(GRAPHICS_MS, undefined, { ref: false })]);
  if (!known?.gpu?.auxAttributes?.glRenderer?.includes('SwiftShader')) return [];
  return ['--use-angle=swiftshader', '--disable-gpu-rasterization', '--disable-accelerated-2d-canvas'];
}

/** `windowClass` marks the windows of a browser that docks; without it there are none. */
export async function launchGuestBrowser(options: GuestSessionOptions, windowClass?: string) {
  const { profile, language, unseen, publicOnly } = options;
  const { browser: own, offScreen } = await stage;
  if (options.forgetful) await keepNoHistory(profile);
  const identity = await own.send('Browser.getVersion');
  const userAgent: string = identity.userAgent.replace('HeadlessChrome', 'Chrome');
  const flags = [
    AS_BYTES,
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${profile}`,
    '--no-startup-window',
    ...keepPipe(),
    '--no-first-run',
    '--no-default-browser-check',
    // A prerendered or cached page would take a guest's place without its scripts.
    withoutFeatures(['Prerender2', 'BackForwardCache']),
    '--disable-blink-features=AutomationControlled',
    ...callNobody,
    '--disable-backgrounding-occluded-windows',
    '--disable-hang-monitor',
    '--hide-crash-restore-bubble',
    // These would lie in a window that takes no clicks.
    '--disable-print-preview',
    '--deny-permission-prompts',
    ...(language ? [`--accept-lang=${language}`] : []),
    ...(await protectSignIns(profile)),
    ...(hostRules() ? [`--host-resolver-rules=${hostRules()}`] : []),
    ...(windowClass
      ? [`--class=${windowClass}`, '--ozone-platform=x11']
      : ['--headless=new', '--screen-info={1920x1200}', `--user-agent=${userAgent}`, ...(await graphicsFlags(own))]),
    ...(publicOnly ? publicOnlyFlags() : []),
    ...(options.forgetful ? [`--disk-cache-dir=${noCache(profile)}`] : []),
    ...(unseen || offScreen ? ['--mute-audio'] : []),
    ...(process.getuid?.() === 0 ? ['--no-sandbox'] : []),
  ];
  // With an input method of its own it would take the system's away from the application's pages.
  const browser = launchWith(profile, flags, { GTK_IM_MODULE: 'gtk-im-context-simple', XMODIFIERS: '@im=none' });
  return { browser, userAgent, version: String(identity.product).split('/')[1]! };
}

export const guestHelper: HelperFiles = {
  manifest: {
    permissions: [
      ...['tabs', 'cookies', 'debugger', 'webRequest', 'scripting', 'management', 'favicon', 'history'],
      ...['offscreen', 'clipboardRead', 'clipboardWrite'],
    ],
    host_permissions: ['<all_urls>'],
  },
  files: {
    'worker.js': `const report = (name) => (value) => void globalThis.tell?.(JSON.stringify({ name, value }));
const urls = ['http://*/*', 'https://*/*'];
async function iconOf(pageUrl) {
  const icon = await fetch('/_favicon/?' + new URLSearchParams({ pageUrl, size: 32, fallbackToHost: 0 }));
  return 'data:image/png;base64,' + btoa(String.fromCharCode(...new Uint8Array(await icon.arrayBuffer())));
}
const types = ['main_frame', 'sub_frame', 'media', 'xmlhttprequest', 'object', 'other'];
chrome.tabs.onUpdated.addListener((tabId, { title, favIconUrl }) => (title || favIconUrl) && report('tab')({ tabId, title, favIconUrl }));
chrome.tabs.onZoomChange.addListener(report('zoom'));
chrome.cookies.onChanged.addListener(report('cookie'));
const media = /mpegurl|dash|video|audio|octet-stream/i;
const mediaFile = /\\.(m3u8|mpd|mp4|m4v|webm|mov|mkv|mp3|m4a|og[ga]|opus|wav|flac)(\\?|$)/i;
const typeOf = ({ responseHeaders = [] }) => responseHeaders.find(({ name }) => /^content-type$/i.test(name))?.value ?? '';
// A page may load hundreds of files. Of those that are no documents, only what can be sound or video is asked for.
const onResponse = (details) =>
  (details.type === 'main_frame' || media.test(typeOf(details)) || mediaFile.test(details.url)) && report('response')(details);
chrome.webRequest.onResponseStarted.addListener(onResponse, { urls, types }, ['responseHeaders']);
chrome.webRequest.onErrorOccurred.addListener(report('failure'), { urls, types: ['main_frame'] });
`,
    'clipboard.html': '<textarea></textarea><script src="clipboard.js"></script>',
    'clipboard.js': `function during(command, use) {
  let result;
  document['on' + command] = (event) => { event.preventDefault(); result = use(event.clipboardData); };
  document.querySelector('textarea').focus();
  document.execCommand(command);
  return result;
}
const read = () => during('paste', (data) => ({ text: data.getData('text/plain'), html: data.getData('text/html') }));
const write = ({ text, html }) => during('copy', (data) => {
  // Writing nothing would leave what is there.
  data.setData('application/x-lumivane', '1');
  data.setData('text/plain', text);
  if (html) data.setData('text/html', html);
});
`,
  },
};

/** By their spelling. Names of one word are of the own network too. */
const LOCAL_HOSTS = [
  String.raw`\[|0\.|10\.|127\.|169\.254\.|192\.168\.|172\.(1[6-9]|2\d|3[01])\.|100\.(6[4-9]|[7-9]\d|1[01]\d|12[0-7])\.`,
  String.raw`[^./@]+\.?[:/]|([^/@]*\.)?(localhost|localdomain|local|internal|intranet|lan|home\.arpa)\.?[:/]`,
];

/** Keeps sockets from this computer and its network, which `judge` is not asked about. */
export function withSocketRules({ manifest, files }: HelperFiles): HelperFiles {
  const rules = LOCAL_HOSTS.map((host, at) => ({
    id: at + 1,
    action: { type: 'block' },
    condition: { regexFilter: `^wss?://([^/@]*@)?(${host})`, resourceTypes: ['websocket'] },
  }));
  const resources = [{ id: 'sockets', enabled: true, path: 'sockets.json' }];
  return {
    manifest: {
      ...manifest,
      permissions: [...manifest.permissions, 'declarativeNetRequest'],
      declarative_net_request: { rule_resources: resources },
    },
    files: { ...files, 'sockets.json': JSON.stringify(rules) },
  };
}

/** Only a document of the helper may use the clipboard; it is made on first use. */
export function ownClipboard(browser: Instance, helper: Helper) {
  let opened: Promise<string> | undefined;
  async function open(): Promise<string> {
    const page = { url: 'clipboard.html', reasons: ['CLIPBOARD'], justification: 'Copy and paste' };
    const made = `chrome.offscreen.createDocument(${JSON.stringify(page)})`;
    const url = await helper.evaluate(`${made}.then(() => chrome.runtime.getURL('clipboard.html'))`);
    const { targetInfos } = await browser.send('Target.getTargets');
    const { targetId } = targetInfos.find((target: Fields) => target.url === url);
    return (await browser.send('Target.attachToTarget', { targetId, flatten: true })).sessionId;
  }
  async function run(expression: string) {
    opened ??= open();
    return evaluate(browser, await opened, expression);
  }
  return {
    read: () => run('read()'),
    write: (content) => run(`write(${JSON.stringify(content)})`),
    /** Its document went with the helper. */
    forget(): void {
      opened = undefined;
    },
  } satisfies NonNullable<GuestSession['clipboard']> & { forget(): void };
}

/** Milliseconds: enough for a machine that is busy with other work. */
const PATIENCE = 30_000;

/** Asks until there is an answer. */
export async function until<T>(
  what: string,
  find: () => Promise<T | undefined | false>,
  patience = PATIENCE,
): Promise<T> {
  for (const end = Date.now() + patience; Date.now() < end; await sleep(10)) {
    const found = await find();
    if (found) return found;
  }
  throw new Error(`Waited in vain for ${what}.`);
}
