// What screens take of visits. The duty day imports the files behind this one, since a begin needs the duty day.

export { captureCoords, isGpsRequired } from './location/capture.ts';
export { getActiveVisit } from './visits/active-visit.ts';
export { beginVisit, endThenBeginVisit, isActiveVisitConflict, isNoOpenDuty } from './visits/begin-visit.ts';
export { discardBlankVisit, endVisit } from './visits/end-visit.ts';
export { type AgentVisit, isOwnVisit } from './visits/visit.ts';
export {
  getVisitBreakdown,
  getVisitMetrics,
  listActiveStoreVisits,
  listVisits,
  type VisitMetrics,
  visitHasWork,
  wasBegunHere,
} from './visits/visit-lists.ts';
