/*
 * Checks which root each hash leads to, with near misses falling back to the app, and that an id
 * is decoded and keeps later equals signs.
 */
import { expect, it } from 'vitest';
import { routeOf } from './route.ts';

it.each([
  ['', { root: 'app' }],
  ['#semantic-pdf', { root: 'pdf-service' }],
  ['#semantic-pdf-2', { root: 'app' }],
  ['#quick-open=', { root: 'quick-open', id: '' }],
  ['#quick-open=a%2Fb', { root: 'quick-open', id: 'a/b' }],
  ['#quick-md=x=y', { root: 'quick-open', id: 'x=y' }],
  ['#quick-pdf=x', { root: 'app' }],
])('the address with %s shows %o', (hash, route) => {
  expect(routeOf(hash)).toEqual(route);
});
