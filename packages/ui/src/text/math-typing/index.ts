/**
 * Keeps this entry a module, though it exports no names.
 */
export {};
