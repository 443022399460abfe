/*
 * Looks up a phone's apps by package or name. The list is read from the phone when first needed
 * and kept in the factsheet that callers pass in; appName only consults what is there, so it finds
 * nothing before appsOf has run.
 */
import { mt } from '@lumivane/core/i18n';
import { appBlocked } from '../desktop/index.ts';
import type { PhoneApp, PhoneNative, PhoneSnap } from './native.ts';
import type { PhoneFactsheet } from './ready.ts';
import { onOneLine } from './screen/index.ts';

const LONGEST_NAME = 80;

export const appName = ({ apps }: PhoneFactsheet, pkg: string): string | undefined =>
  apps?.find((app) => app.pkg === pkg)?.name;

/** Why nobody is told what an app shows. */
export const blockedBy = (facts: PhoneFactsheet, { app }: PhoneSnap): string | undefined =>
  app ? appBlocked(appName(facts, app), app) : undefined;

/** Reads the list once. */
export async function appsOf(facts: PhoneFactsheet, phone: PhoneNative): Promise<PhoneApp[]> {
  // If the phone fails here, nothing is stored and the next call asks again. An empty list does
  // count as read.
  facts.apps ??= (await phone.apps({}))
    .filter(({ pkg, name }) => typeof pkg === 'string' && typeof name === 'string')
    .map(({ pkg, name }) => ({ pkg, name: onOneLine(name).slice(0, LONGEST_NAME) }));
  return facts.apps;
}

/** By package or name; fails for an app that the phone lacks. */
export async function findApp(facts: PhoneFactsheet, phone: PhoneNative, wanted: string): Promise<PhoneApp> {
  const lower = wanted.toLowerCase();
  // Exact matches go first, so "mail" finds Mail even when Hotmail is listed before it.
  const find = (apps: PhoneApp[]) =>
    apps.find(({ pkg, name }) => pkg === wanted || name.toLowerCase() === lower) ??
    apps.find(({ name }) => name.toLowerCase().includes(lower));
  let app = find(await appsOf(facts, phone));
  if (!app) {
    // It may have been installed since.
    facts.apps = undefined;
    app = find(await appsOf(facts, phone));
  }
  if (app) return app;
  throw new Error(
    mt(`没找到 App「${wanted}」：用 phone_apps 看有哪些`, `App "${wanted}" not found: see the list with phone_apps`),
  );
}
