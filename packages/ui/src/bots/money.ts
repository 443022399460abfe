import { fmtUsd } from '../agents/thread/index.ts';

/** An amount spent, also when there is none. */
export const money = (usd = 0): string => fmtUsd(usd) || '$0';
