/*
 * Draws the gallery's dialogs: naming a new picture with an optional crop, renaming a stored one,
 * and the menu of one asset. Their state lives in the gallery hook, whose `modals` object arrives
 * here as props. A dialog is mounted while its draft or asset is set there and goes when the hook
 * clears it. Both naming dialogs share one form, which reports an edit as a whole new draft.
 */
import { lazy, type ReactNode, Suspense } from 'react';
import { slugifyMediaName } from '#services/catalog/media-library.ts';
import { Button, Sheet, Stack, TextField } from '#ui/index.ts';
import styles from './media.module.css';
import type { NameDraft, useProductMediaGallery } from './use-product-media-gallery.ts';

/**
 * Loaded when the crop dialog is first drawn, so the gallery opens without waiting for its code.
 */
const ImageCropModal = lazy(() => import('./image-crop-modal.tsx'));

/**
 * Gives both placeholders: the slug example is made from this name by the function that makes real
 * slugs, so the two agree.
 */
const SAMPLE_NAME = 'Akwaaba Mango 500ml';

/**
 * The form keeps no copy of the draft. The caller must pass the changed `draft` back after
 * `onChange`, or the edit is lost.
 */
interface NameSheetProps {
  title: string;
  placeholders: [name: string, slug: string];
  draft: NameDraft;
  saving: boolean;
  onChange(draft: NameDraft): void;
  onSave(): void;
  onClose(): void;
  children?: ReactNode;
}

/**
 * The slug follows the name until someone types in the slug field; from then on `slugTouched`
 * keeps it, and a later change of name leaves it alone. Typing there only lowercases and joins
 * words, so 'Palm  Oil' becomes 'palm-oil'; the full slug rules wait until the save.
 */
function NameSheet({ title, placeholders, draft, saving, onChange, onSave, onClose, children }: NameSheetProps) {
  return (
    <Sheet
      visible
      title={title}
      width={520}
      busy={saving}
      onClose={onClose}
      onSubmit={onSave}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={saving} onPress={onClose} />
          <Button type="submit" title="Save" loading={saving} />
        </>
      }
    >
      <Stack>
        {children}
        <TextField
          autoFocus
          label="Name"
          placeholder={placeholders[0]}
          value={draft.name}
          onChange={(name) =>
            onChange({ ...draft, name, slug: draft.slugTouched ? draft.slug : slugifyMediaName(name) })
          }
        />
        <TextField
          label="Slug"
          autoCapitalize="none"
          autoCorrect="off"
          placeholder={placeholders[1]}
          value={draft.slug}
          onChange={(typed) =>
            onChange({ ...draft, slug: typed.toLowerCase().replace(/\s+/g, '-'), slugTouched: true })
          }
        />
      </Stack>
    </Sheet>
  );
}

/**
 * The prop type is read off the hook, so a change to what the hook returns shows up here as a type
 * error. The crop dialog sits inside the naming sheet and therefore needs a held picture to
 * appear.
 */
export function ProductMediaGalleryModals(props: ReturnType<typeof useProductMediaGallery>['modals']) {
  // A check on a local const still holds inside the press handlers below, where TypeScript would
  // forget one made on `props.menuAsset`.
  const { captureDraft, menuAsset } = props;
  return (
    <>
      {captureDraft && (
        <NameSheet
          title="Name this image"
          placeholders={[`e.g. ${SAMPLE_NAME}`, slugifyMediaName(SAMPLE_NAME)]}
          draft={props.nameDraft}
          saving={props.savingCapture}
          onChange={props.onNameDraftChange}
          onSave={props.onSaveCapture}
          onClose={props.onCloseCapture}
        >
          <div className={styles.preview}>
            <img src={captureDraft.uri} alt="" />
            <span className={styles.crop}>
              <Button
                size="sm"
                variant="secondary"
                icon="crop-outline"
                title="Crop"
                disabled={props.savingCapture || props.croppingCapture}
                onPress={props.onOpenCrop}
              />
            </span>
          </div>
          {props.showCropModal && (
            <Suspense>
              <ImageCropModal
                imageUri={captureDraft.uri}
                busy={props.croppingCapture}
                onCancel={props.onCloseCrop}
                onCrop={props.onApplyCrop}
              />
            </Suspense>
          )}
        </NameSheet>
      )}
      {props.renameAsset && (
        <NameSheet
          title="Rename image"
          placeholders={['Image name', 'image-slug']}
          draft={props.renameDraft}
          saving={props.savingRename}
          onChange={props.onRenameDraftChange}
          onSave={props.onSaveRename}
          onClose={props.onCloseRename}
        />
      )}
      {menuAsset && (
        <Sheet visible title={menuAsset.name} width={420} onClose={props.onCloseMenu}>
          <Stack gap="sm">
            {props.canUpdate && (
              <Button
                variant="secondary"
                icon="pencil-outline"
                title="Rename"
                onPress={() => props.onRename(menuAsset)}
              />
            )}
            {props.canDelete && (
              <Button
                variant="dangerSoft"
                icon="trash-outline"
                title="Delete"
                onPress={() => props.onDelete(menuAsset)}
              />
            )}
            <Button variant="ghost" title="Cancel" onPress={props.onCloseMenu} />
          </Stack>
        </Sheet>
      )}
    </>
  );
}
