export const setSwitches = (_switches: { debugPort?: number; hostRules?: string }): void => {
  throw new Error('Not built yet.');
};
