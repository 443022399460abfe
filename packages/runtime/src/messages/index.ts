import type { RequestHandler } from '../types.ts';

const later = (): never => {
  throw new Error('Not built yet.');
};

export const handle = (_channel: string, _handler: RequestHandler): void => later();
export const listen = (_channel: string, _handler: RequestHandler): void => later();
export const wrapHandlers = (_wrap: (channel: string, handler: RequestHandler) => RequestHandler): void => later();
