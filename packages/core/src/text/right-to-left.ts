/** Finds a letter of Hebrew, Arabic or their neighbours, also in the forms in which fonts keep them. */
export const RIGHT_TO_LEFT = /[\u0590-\u08ff\ufb1d-\ufdff\ufe70-\ufefc](?<=\p{L})/u;
