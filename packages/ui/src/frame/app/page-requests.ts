/** Something another part of the application asks the page to show, such as a drawing for a whiteboard. */
export interface PageRequest {
  kind: string;
  /** What is to be shown, as the view that handles this kind expects it. */
  target: unknown;
  conversation?: string;
}

type Handler = (request: PageRequest) => boolean;
const handlers: Handler[] = [];

/** Lets a view handle requests while it can; gives the function that ends this. */
export function handlePageRequests(handler: Handler): () => void {
  handlers.push(handler);
  return () => {
    const at = handlers.indexOf(handler);
    if (at >= 0) handlers.splice(at, 1);
  };
}

/** Offers a request to the views, the latest first; tells whether one handled it. */
export const routePageRequest = (request: PageRequest): boolean =>
  handlers.findLast((handler) => handler(request)) !== undefined;
