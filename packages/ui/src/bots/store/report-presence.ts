import { useAppStore } from '../../frame/app/index.ts';
import { askHost, hosts } from './requests.ts';
import { LOCAL_HOST } from './store.ts';

const EVERY_MS = 60_000;
let lastUse = 0;
let isReporting = false;

/** A computer sees by itself whether somebody is at it, but not whether somebody is at a phone that shows its page. */
const mustBeTold = (key: string) => key !== LOCAL_HOST || useAppStore.getState().platform?.viaRemote !== undefined;

function reportTo(key: string): void {
  const active = !document.hidden && Date.now() - lastUse < 2 * EVERY_MS;
  askHost(key, 'host.presence', { active }).catch(() => {});
}

function report(): void {
  for (const key of hosts.keys()) if (mustBeTold(key)) reportTo(key);
}

/** Lets a computer know from now on whether somebody looks at its bots here; else it would tell no phone. */
export function reportPresence(host: string): void {
  if (!mustBeTold(host)) return;
  if (!isReporting) watchUse();
  reportTo(host);
}

function watchUse(): void {
  isReporting = true;
  lastUse = Date.now();
  const used = () => {
    const wasAway = Date.now() - lastUse > EVERY_MS;
    lastUse = Date.now();
    if (wasAway) report();
  };
  for (const event of ['pointerdown', 'keydown', 'wheel', 'touchstart'])
    addEventListener(event, used, { passive: true, capture: true });
  document.addEventListener('visibilitychange', () => {
    if (!document.hidden) lastUse = Date.now();
    report();
  });
  setInterval(report, EVERY_MS);
}
