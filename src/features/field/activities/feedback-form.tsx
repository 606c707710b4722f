/*
 * Records why a visit ended without a sale, with an outcome, a note, photos and a competitor's
 * price. The fields live in this component and the photos in their own hook; pressing save gathers
 * both with the current position into one payload. The payload builder judges whether the proof is
 * enough, and its refusal is shown under "Add proof". Saving is disabled while a photo uploads,
 * because its address would not be in the payload yet.
 */
import { useState } from 'react';
import { MERCHANDISING_PHOTO_COMPRESS_NOTICE } from '#platform/images/prepare-image.ts';
import {
  buildFeedbackPayload,
  FEEDBACK_OUTCOME_LABELS,
  FEEDBACK_OUTCOMES,
  type FeedbackOutcome,
} from '#services/field/activities/payloads.ts';
import { captureCoords } from '#services/field/agent-visit-service.ts';
import { Button, confirmLeave, MoneyField, Radio, Text, TextArea, useConfirmLeave } from '#ui/index.ts';
import { ActionView } from '../stop/action-view.tsx';
import styles from './activities.module.css';
import { type ActivityFormProps, useSaveActivity } from './activity-form.ts';
import { PhotoThumbs, useActivityPhotos } from './activity-photos.tsx';

/**
 * Text for the user only. An outcome that is not listed here shows no photo controls.
 */
const PHOTO_RULES: Partial<Record<FeedbackOutcome, string>> = {
  customer_closed: 'Photo required.',
  unavailable: 'Photo optional.',
};

export function FeedbackForm(props: ActivityFormProps & { currencyCode: string }) {
  const [outcome, setOutcome] = useState<FeedbackOutcome | null>(null);
  const [notes, setNotes] = useState('');
  const [priceCents, setPriceCents] = useState<number | null>(null);
  // Held outside the outcome, so photos survive a change of outcome and show again when the user
  // returns to one that takes them.
  const photos = useActivityPhotos('feedback', props);
  const save = useSaveActivity(props, {
    activityType: 'feedback',
    refusalTitle: 'Add proof',
    failure: 'Could not save feedback',
    // The position is read only once an outcome is picked, so a save without one does not wait for
    // GPS. A price of 0 is sent as null, the same as an empty field.
    build: async () =>
      buildFeedbackPayload({
        outcome,
        notes,
        photoUrls: photos.urls,
        coords: outcome && (await captureCoords()),
        competitorPriceCents: priceCents && priceCents > 0 ? priceCents : null,
      }),
  });
  // A picked outcome alone does not count, as it takes one tap to pick again. A price of 0 does
  // count, because only null means untouched.
  const isTyped = notes.trim() !== '' || priceCents !== null || photos.urls.length > 0;
  // Lifted while a save runs, so that leaving after a successful save raises no question.
  useConfirmLeave(isTyped && !save.busy);
  // Null before a choice and undefined for an unlisted outcome; both hide the photo part.
  const photoRule = outcome && PHOTO_RULES[outcome];

  return (
    <ActionView
      title="Feedback"
      hint="Pick why there was no sale. GPS is required. Customer closed also needs a photo."
      onBack={() => confirmLeave(isTyped, props.onCancel)}
      next={{ title: 'Save feedback', disabled: photos.uploading, loading: save.busy, onPress: save.run }}
    >
      <div role="radiogroup" aria-label="Outcome" className={styles.options}>
        {FEEDBACK_OUTCOMES.map((id) => (
          <Radio
            key={id}
            name="outcome"
            label={FEEDBACK_OUTCOME_LABELS[id]}
            checked={outcome === id}
            onChange={() => setOutcome(id)}
          />
        ))}
      </div>
      {photoRule && (
        <>
          <Text as="p" variant="sm" tone="muted">
            {photoRule} {MERCHANDISING_PHOTO_COMPRESS_NOTICE}
          </Text>
          <PhotoThumbs urls={photos.urls} onRemove={photos.remove} />
          <Button
            size="lg"
            variant="secondary"
            icon="camera-outline"
            title={photos.isFull ? 'Photo added' : 'Add photo'}
            disabled={photos.isFull}
            loading={photos.uploading}
            onPress={photos.add}
          />
        </>
      )}
      <TextArea
        label="Note"
        labelAt="hidden"
        placeholder={outcome === 'other' ? 'Short note (required)' : 'Optional note'}
        value={notes}
        onChange={setNotes}
      />
      <MoneyField
        label={`Optional competitor price (${props.currencyCode})`}
        placeholder="0.00"
        currency={props.currencyCode}
        value={priceCents}
        onChange={setPriceCents}
      />
    </ActionView>
  );
}
