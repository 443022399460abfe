/*
 * Answers the settings' phone requests, most of them by passing the arguments on to the control
 * module. That module is imported inside the handlers, so registering costs nothing.
 */
import { handle } from '../channels/index.ts';
import { anyDeviceOnline, choosePhone } from '../remote/index.ts';

/**
 * Node caches a module after its first import, so later calls get the same instance.
 */
const control = () => import('./index.ts');

/** What the settings show of the phones that agents operate. It loads with the first phone. */
export function registerPhoneControl(): void {
  // With no device online, the answer is an empty list and nothing is imported.
  handle('remote:phones', async () => (anyDeviceOnline() ? (await control()).controlledPhones() : []));
  handle('remote:choosePhone', (_, device) => choosePhone(String(device)));
  handle('remote:forgetApps', async (_, device) => (await control()).forgetApps(device));
  handle('remote:roads', async (_, device) => (await control()).learnedRoads(device));
  handle('remote:phoneApps', async () => (await control()).phoneApps());
  handle('remote:readApp', async (_, pkg, ocr) => (await control()).readApp(pkg, ocr === true));
  handle('remote:forgetRoad', async (_, device, road) => (await control()).forgetRoad(device, road));
}
