export { describeInsert, useEffects } from './effects.ts';
export { InsertList } from './InsertList.tsx';
export { canPickResponse, type ResponseNode, withPickedResponse } from './impulse-response.ts';
export { SendList } from './SendList.tsx';
