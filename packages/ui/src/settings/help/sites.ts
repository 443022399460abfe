// Given when the pages are built; a link without its address is not shown.
export const webSite: string = import.meta.env.VITE_SITE ?? '';
export const feedbackPage: string = import.meta.env.VITE_FEEDBACK ?? '';
