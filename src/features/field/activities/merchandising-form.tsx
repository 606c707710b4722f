/*
 * Runs a merchandising activity in two steps held in one component: ticking van products, then
 * adding photos. Ticks, photos and the save action live in hooks called above the step switch, so
 * going back and forth between the steps loses nothing. Saving hands both lists to the payload
 * builder, whose refusal is shown under the refusal title.
 */
import { useState } from 'react';
import { counted } from '#lib/quantity.ts';
import { MERCHANDISING_PHOTO_COMPRESS_NOTICE } from '#platform/images/prepare-image.ts';
import { buildMerchandisingPayload } from '#services/field/activities/payloads.ts';
import { Button, confirmLeave, Text, useConfirmLeave } from '#ui/index.ts';
import { ActionView } from '../stop/action-view.tsx';
import { type ActivityFormProps, useSaveActivity } from './activity-form.ts';
import { PhotoThumbs, useActivityPhotos } from './activity-photos.tsx';
import { useVanTicks, VanBagTickList } from './van-tick-list.tsx';

export function MerchandisingForm(props: ActivityFormProps) {
  // Back from the photos only returns here to 'products'; the form itself is left through onCancel
  // on the first step.
  const [step, setStep] = useState<'products' | 'photos'>('products');
  const ticks = useVanTicks(props);
  const photos = useActivityPhotos('merchandising', props);
  const save = useSaveActivity(props, {
    activityType: 'merchandising',
    refusalTitle: 'Add photos',
    failure: 'Could not save photos',
    // Read when the save runs, so it takes the ticks and photo addresses as they stand then, not
    // as they were on entering the photo step.
    build: () => buildMerchandisingPayload({ productIds: ticks.ticked, photoUrls: photos.urls }),
  });

  const hasPhotos = photos.urls.length > 0;
  // Only photos are worth a warning; ticks alone can be dropped without a question. The guard is
  // down while a save is busy, so that leaving as part of the save does not ask.
  useConfirmLeave(hasPhotos && !save.busy);

  if (step === 'products') {
    return (
      <ActionView
        title="Merchandising"
        hint="Tick Van Inventory SKUs that are available here."
        onBack={() => confirmLeave(hasPhotos, props.onCancel)}
        next={{ title: 'Next', disabled: ticks.van.loading, onPress: () => setStep('photos') }}
      >
        <VanBagTickList ticks={ticks} emptyLabel="Nothing in Van Inventory to tick. Ask a manager to stock the bag." />
      </ActionView>
    );
  }
  return (
    <ActionView
      title="Photos"
      hint={
        props.online
          ? `Add 1 or 2 photos. ${MERCHANDISING_PHOTO_COMPRESS_NOTICE}`
          : 'Connect to upload. Photos are not saved offline.'
      }
      onBack={() => setStep('products')}
      next={{ title: 'Save', disabled: photos.uploading, loading: save.busy, onPress: save.run }}
    >
      <Text as="p">{counted(ticks.ticked.length, 'available SKU')} selected.</Text>
      <PhotoThumbs urls={photos.urls} onRemove={photos.remove} />
      {!photos.isFull && (
        <Button
          size="lg"
          variant="secondary"
          icon="camera-outline"
          title={photos.urls.length === 0 ? 'Add photo' : 'Add second photo'}
          loading={photos.uploading}
          onPress={photos.add}
        />
      )}
    </ActionView>
  );
}
