import { windowSystem } from './display.ts';

export interface Switches {
  /** Opens the page protocol on this port, for tests and for looking at off-screen windows. */
  debugPort?: number;
  /** Further host resolver rules, for tests with made-up host names. */
  hostRules?: string;
  /** Of this computer, such as `127.0.0.1:8000`, which alone count as public for pages kept from it, in tests. */
  publicAddresses?: string;
}

/** Every host name that the browser finds at the loopback server. */
const hostPatterns = ['*.lumivane.localhost', '*.lumivane-pv.localhost'];

/** Hosts that the browser itself calls whatever its flags say; the application's pages have no use for them. */
const ownHosts = ['accounts.google.com', 'clients2.google.com', 'update.googleapis.com'];

/** A page of an installed application reaches up to the window's buttons, without a question and without further ones. */
const ownTitleBar = ['DesktopPWAsWindowControlsOverlayWithNoToggle', 'DesktopPWAsElidedExtensionsMenu'];

let switches: Switches = {};

/** Takes effect when the browser starts. */
export function setSwitches(chosen: Switches): void {
  switches = { ...switches, ...chosen };
}

export const debugPort = (): number | undefined => switches.debugPort;

export const hostRules = (): string | undefined => switches.hostRules;

export const publicAddresses = (): string | undefined => switches.publicAddresses;

/** Of a window for which nobody asks another. */
export const usualSize = { width: 1480, height: 920 };

export interface LaunchOptions {
  profile: string;
  /** Port of the loopback server. */
  port: number;
  offScreen: boolean;
  /** Whether the debugging port belongs to this browser. */
  main: boolean;
  /** Whether each window will be one of the installed application's. */
  hasOwnWindows?: boolean;
  language?: string;
}

/** On Windows Edge may start itself anew, and Chrome does so for an administrator: the new process has lost the pipe. */
export const keepPipe = (platform = process.platform): string[] =>
  platform === 'win32' ? ['--edge-skip-compat-layer-relaunch', '--do-not-de-elevate'] : [];

/** A port that browsers refuse to reach. What they would ask by themselves goes there; pages go where they like. */
const NOWHERE = 'https://127.0.0.1:1';

/** Without them it calls its makers: for news of itself and its parts, the time, and who is signed in. */
export const callNobody = [
  '--disable-background-networking',
  '--disable-component-update',
  `--component-updater=url-source=${NOWHERE}`,
  `--gaia-url=${NOWHERE}`,
  '--disable-client-side-phishing-detection',
  '--disable-domain-reliability',
  '--disable-sync',
  '--disable-breakpad',
];

/** One list for each browser: of several it would obey the last. */
export function withoutFeatures(more: string[], platform = process.platform): string {
  const features = ['FedCm', 'MediaRouter', 'OptimizationHints', 'NetworkTimeServiceQuerying', ...more];
  // Edge lays buttons of its own over selected text and pictures.
  features.push('msWebOOUI', 'msPdfOOUI');
  // A click on one that Windows shows would reach the user's own browser.
  if (platform === 'win32') features.push('NativeNotifications');
  return `--disable-features=${features}`;
}

export function browserFlags(options: LaunchOptions, root = process.getuid?.() === 0) {
  const { profile, port, offScreen, main, hasOwnWindows, language } = options;
  const rules = hostPatterns.map((pattern) => `MAP ${pattern} 127.0.0.1:${port}`);
  for (const host of ownHosts) rules.push(`MAP ${host} ~NOTFOUND`);
  if (switches.hostRules) rules.push(switches.hostRules);
  return [
    '--remote-debugging-pipe',
    '--enable-unsafe-extension-debugging',
    `--user-data-dir=${profile}`,
    '--no-startup-window',
    ...keepPipe(),
    // Desktops group windows by it.
    '--class=lumivane',
    // A window can't be moved there once it stands: grown afterwards, it might reach beyond the screen with its buttons.
    ...(hasOwnWindows && windowSystem() === 'wayland' ? [`--window-size=${usualSize.width},${usualSize.height}`] : []),
    '--no-first-run',
    '--no-default-browser-check',
    // The last one holds back what answers a press until the frame after the next.
    withoutFeatures(['BackgroundResourceFetch', 'DeferRendererTasksAfterInput']),
    '--disable-blink-features=AutomationControlled',
    // A framed page, such as a widget, could otherwise take the keys that are typed into the window around it; and nobody
    // would hear that the other end of a message port was closed.
    '--enable-blink-features=BlockingFocusWithoutUserActivation,MessagePortCloseEvent',
    // A stuck widget would otherwise hold up all others, in the process that they share.
    `--enable-features=${['IsolateSandboxedIframes:grouping/per-document', ...(main ? ownTitleBar : [])].join()}`,
    ...(language ? [`--accept-lang=${language}`] : []),
    ...callNobody,
    '--disable-quic',
    '--no-pings',
    // These profiles hold nothing secret, so no keychain need be opened for them.
    '--password-store=basic',
    '--use-mock-keychain',
    // A hidden page goes on with its work.
    '--disable-backgrounding-occluded-windows',
    '--disable-renderer-backgrounding',
    '--disable-background-timer-throttling',
    '--disable-hang-monitor',
    '--hide-crash-restore-bubble',
    '--autoplay-policy=no-user-gesture-required',
    `--host-resolver-rules=${rules.join(', ')}`,
    ...(offScreen ? ['--headless=new', '--screen-info={1920x1200}', '--mute-audio'] : []),
    // Chromium refuses to run as root with its sandbox; nobody else goes without.
    ...(root ? ['--no-sandbox'] : []),
    ...(main && switches.debugPort ? [`--remote-debugging-port=${switches.debugPort}`] : []),
  ];
}
