import type { DeviceHub } from '@lumivane/ai/bots/devices';
import type { PhoneNative } from '@lumivane/ai/phone';
import { isRecord } from '@lumivane/core/formats';

/** In milliseconds; an app has to come up, and a phone may have to start its helper. */
const LIMITS = {
  status: 20_000,
  wireless: 20_000,
  startHelper: 30_000,
  prepare: 20_000,
  ensure: 50_000,
  apps: 20_000,
  launch: 40_000,
  share: 40_000,
  clock: 40_000,
  observe: 20_000,
  act: 30_000,
  handOver: 20_000,
  takeBack: 20_000,
  cancel: 20_000,
  interrupt: 3000,
  release: 20_000,
} satisfies Record<keyof PhoneNative, number>;

const STEP_MS = 8000;

const between = (least: number, value: unknown, most: number) => Math.min(most, Math.max(least, Number(value) || 0));

function stepLimit(step: unknown): number {
  if (!isRecord(step)) return STEP_MS;
  const waits = step.expect || step.expect_gone || step.expect_app || step.wait_stable === true;
  const waiting = waits ? between(1, Number(step.timeout_s) || 8, 20) * 1000 : 0;
  return STEP_MS + waiting + between(0, step.ms, 5000);
}

/** How long the phone may take for an operation. */
export function limitOf(operation: keyof PhoneNative, argument: unknown): number {
  const steps = operation === 'act' && isRecord(argument) && Array.isArray(argument.steps) ? argument.steps : [];
  return steps.reduce((sum: number, step) => sum + stepLimit(step), LIMITS[operation]);
}

/** They end something, or give the phone back. */
const ENDINGS: readonly string[] = ['takeBack', 'cancel', 'interrupt', 'release'] satisfies (keyof PhoneNative)[];

/** The same operations, each of which `refuse` may forbid at the moment when it is to begin. */
export function guardedNative(native: PhoneNative, refuse: () => void): PhoneNative {
  const operations = Object.entries(native).map(([name, run]) => [
    name,
    async (argument: never) => {
      if (!ENDINGS.includes(name)) refuse();
      return run(argument);
    },
  ]);
  return Object.fromEntries(operations);
}

/** A connected phone's operations, each of which is one request to it. */
export function nativeOf(hub: Pick<DeviceHub, 'call'>, id: string): PhoneNative {
  const operations = (Object.keys(LIMITS) as (keyof PhoneNative)[]).map((operation) => [
    operation,
    (argument: unknown = {}) => hub.call(id, operation, argument, limitOf(operation, argument)),
  ]);
  return Object.fromEntries(operations);
}
