import type { SchemeHandler } from '../types.ts';

const later = (): never => {
  throw new Error('Not built yet.');
};

/** The origins behind the application's addresses, for content policies. They stay the same at every start. */
export const origins = {
  app: 'http://app.lumivane.localhost',
  'kq-media': 'http://media.lumivane.localhost',
  'kq-quick': 'http://quick.lumivane.localhost',
  'kq-proj': 'http://project.lumivane.localhost',
  'kq-pv': 'http://*.lumivane-pv.localhost',
} as const;

export const serveScheme = (_scheme: string, _handler: SchemeHandler): void => later();
export const toPageAddress = (_address: string): string => later();
export const fromPageAddress = (_address: string): string => later();
