/** A call's arguments as its approval card shows them: all, since what is cut could be what matters. */
export const argumentsText = (args: object): string => JSON.stringify(args, null, 2);
