export {
  addPointEdit,
  deletePointsEdit,
  type LaneEdit,
  lineEdit,
  movedPoints,
  type PointsMove,
  pointsEdit,
  smoothPointValues,
  strokeEdit,
  type TrailPoint,
  thinDrawnPoints,
} from './edits.ts';
export { curveRuns, type LaneIndex, laneIndex } from './lanes.ts';
export {
  automationTargets,
  groupLabel,
  type LaneSpec,
  laneKeyOf,
  laneOwnerOf,
  laneSpecOf,
  parseLaneKey,
  type TargetEntry,
  type TargetGroup,
  targetLabel,
} from './targets.ts';
