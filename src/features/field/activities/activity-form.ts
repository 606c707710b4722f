/*
 * Gives the visit activity forms one way to save: build the payload, record it, then tell the
 * caller. A refusal from `build` and a thrown error both end in a message, and `onSaved` is not
 * reached.
 */
import { errorMessage, type JsonRecord } from '#lib/values.ts';
import { showInfo } from '#platform/alerts.ts';
import { recordVisitActivity, type VisitActivityType } from '#services/field/activities/visit-activities.ts';
import { useAction } from '#ui/index.ts';

export interface ActivityFormProps {
  storeId: string;
  visitId: string;
  agentUserId: string;
  online: boolean;
  onSaved(): void;
  onCancel(): void;
}

/**
 * A refusal is an ordinary answer with a message for the user, not an exception.
 */
type Built = { ok: true; payload: JsonRecord } | { ok: false; message: string };

/** A save that is refused or fails says why, and leaves the form as it is. */
export const useSaveActivity = (
  { storeId, visitId, agentUserId, onSaved }: ActivityFormProps,
  save: { activityType: VisitActivityType; refusalTitle: string; failure: string; build(): Built | Promise<Built> },
) =>
  useAction(async () => {
    // `build` runs inside the try as well, so an error while gathering the payload is shown like a
    // failed write.
    try {
      const built = await save.build();
      if (!built.ok) return showInfo(save.refusalTitle, built.message);
      await recordVisitActivity({
        storeId,
        visitId,
        agentUserId,
        activityType: save.activityType,
        payload: built.payload,
      });
      onSaved();
    } catch (error) {
      showInfo('Save failed', errorMessage(error, save.failure));
    }
  });
