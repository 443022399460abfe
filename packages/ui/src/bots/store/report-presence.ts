import { askHost, hosts } from './requests.ts';
import { LOCAL_HOST } from './store.ts';

const EVERY_MS = 60_000;
let lastUse = Date.now();
let isReporting = false;

/** Tells one computer whether somebody is here. */
export function reportTo(key: string): void {
  const active = !document.hidden && Date.now() - lastUse < 2 * EVERY_MS;
  askHost(key, 'host.presence', { active }).catch(() => {});
}

function report(): void {
  for (const key of hosts.keys()) if (key !== LOCAL_HOST) reportTo(key);
}

/** Lets other computers know whether somebody looks at their bots here; else they would tell no phone. */
export function reportPresence(): void {
  if (isReporting) return;
  isReporting = true;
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
