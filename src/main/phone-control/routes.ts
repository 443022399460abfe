/*
 * Keeps learned roads on the phone itself: loading, saving and removing are each one `routes`
 * request through the hub, with no copy held here. What a load brings back is untyped, so it is
 * rebuilt field by field, first the road and then its steps, and whatever doesn't fit is dropped.
 * Saving and removing send their argument on unchecked.
 */
import type { DeviceHub } from '@lumivane/ai/bots/devices';
import type { PhoneRoute, PhoneRouteStep, PhoneRouteStore } from '@lumivane/ai/phone';
import { isRecord } from '@lumivane/core/formats';

const LIMIT_MS = 10_000;
const MOST_ROUTES = 500;
const MOST_STEPS = 40;

const ACTIONS: PhoneRouteStep['action'][] = ['tap', 'long_press', 'type', 'scroll', 'back', 'enter'];
const DIRECTIONS = ['up', 'down', 'left', 'right'] as const;

/**
 * NaN fails the comparison with zero, so it becomes 0 just like a negative number, an infinity or
 * a string.
 */
const count = (value: unknown) => (typeof value === 'number' && value >= 0 && Number.isFinite(value) ? value : 0);

function stepOf(stored: unknown): PhoneRouteStep | undefined {
  if (!isRecord(stored)) return undefined;
  const action = ACTIONS.find((known) => known === stored.action);
  if (!action) return undefined;
  const direction = DIRECTIONS.find((known) => known === stored.direction);
  // An empty or non-string text leaves its key out altogether; the rest are cut to 2000
  // characters.
  const texts = (['target', 'text', 'expect', 'risk'] as const).flatMap((key) => {
    const value = stored[key];
    return typeof value === 'string' && value ? [[key, value.slice(0, 2000)]] : [];
  });
  return { action, ...(direction && { direction }), ...Object.fromEntries(texts) };
}

/** A road as the phone keeps it; nothing for one that can't be gone as a whole. */
function routeOf(stored: unknown): PhoneRoute[] {
  if (!isRecord(stored) || typeof stored.id !== 'string' || typeof stored.app !== 'string') return [];
  const written = Array.isArray(stored.steps) ? stored.steps : [];
  const steps = written.map(stepOf).filter((step) => step !== undefined);
  const asks = (Array.isArray(stored.asks) ? stored.asks : []).filter((ask) => typeof ask === 'string').slice(0, 6);
  // One unreadable step drops the whole road: with five written and four understood, the lengths
  // differ. Too many steps also drop it, since a shortened road would stop before its end.
  if (steps.length !== written.length || steps.length === 0 || steps.length > MOST_STEPS) return [];
  const { id, app, hits, fails, used, at } = stored;
  return [{ id, app, asks, steps, hits: count(hits), fails: count(fails), used: count(used), at: count(at) }];
}

/** The roads that agents have learned on a phone; the phone itself keeps them. */
export function routesOf(hub: Pick<DeviceHub, 'call'>, id: string): PhoneRouteStore {
  const ask = (request: object) => hub.call(id, 'routes', request, LIMIT_MS);
  return {
    async load() {
      const answer = await ask({ op: 'load' });
      const { on, routes } = isRecord(answer) ? answer : {};
      // The cut comes before the check, so malformed roads count towards the 500 too. An answer
      // that isn't a record reads as off, with no roads.
      return { on: on === true, routes: (Array.isArray(routes) ? routes : []).slice(0, MOST_ROUTES).flatMap(routeOf) };
    },
    save: (route) => ask({ op: 'save', route }),
    remove: (route) => ask({ op: 'remove', id: route }),
  };
}
