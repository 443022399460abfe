import { randomBytes } from 'node:crypto';
import { type AddressTable, fromPageAddress as back, toPageAddress as forth } from '../addresses/index.ts';

/** The origins behind the application's addresses, for content policies. They stay the same at every start. */
export const origins = {
  app: 'http://app.lumivane.localhost',
  editor: 'http://code.lumivane.localhost',
  'kq-media': 'http://media.lumivane.localhost',
  'kq-quick': 'http://quick.lumivane.localhost',
  'kq-proj': 'http://project.lumivane.localhost',
  'kq-pv': 'http://*.lumivane-pv.localhost',
} as const;

export type Scheme = Exclude<keyof typeof origins, 'app' | 'editor'>;

const secret = () => randomBytes(16).toString('hex');

/** Where each scheme is found in this run. Previews are another site, and their secret stands in the host name. */
export const addresses: AddressTable & Record<Scheme, string> = {
  'kq-media': `${origins['kq-media']}/${secret()}`,
  'kq-quick': `${origins['kq-quick']}/${secret()}`,
  'kq-proj': `${origins['kq-proj']}/${secret()}`,
  'kq-pv': `http://*-${secret()}.lumivane-pv.localhost`,
};

/** `kq-media://…` and its siblings as an address that a browser window can load; others stay as they are. */
export const toPageAddress = (address: string): string => forth(address, addresses);
export const fromPageAddress = (address: string): string => back(address, addresses);
