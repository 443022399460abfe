export { type TrailPoint, thinDrawnPoints } from '@lumivane/core/music';
export {
  addPointEdit,
  afterEdit,
  deletePointsEdit,
  type LaneEdit,
  lineEdit,
  movedPoints,
  type PointsMove,
  pointsEdit,
  pointsLabel,
  smoothPointValues,
  strokeEdit,
} from './edits.ts';
export { inForceText, useInForce, useMuted } from './in-force.ts';
export { changedStretch, curveRuns, laneIndex, shiftLimits, signatureOf } from './lanes.ts';
export {
  automationTargets,
  groupLabel,
  groupOf,
  type LaneSpec,
  laneKeyOf,
  laneOwnerOf,
  laneSpecOf,
  parseLaneKey,
  type TargetEntry,
  targetLabel,
} from './targets.ts';
