export {
  type BotWords,
  botWords,
  createBackoff,
  createLimiter,
  createReplayCache,
  createTickets,
  EXPIRED_PURGE_MS,
  graceStep,
  idleExpired,
  mergeableDelta,
  retryAfterSec,
  type TicketMeta,
  TOKEN_IDLE_MS,
} from './limits.ts';
export { type GuardCtx, type GuardVerdict, guardRequest, type Headers, stripPort } from './origin.ts';
export { clientIp, type ProxyHeader, subnet } from './source.ts';
