/*
 * Holds the state and the writes behind the media gallery. The settled search and the last cursor
 * make the filter of the one query that feeds the list; saving, renaming and deleting go to the
 * cloud and then refresh that query. A new picture goes from capture through an optional crop to
 * the save, held as an object URL that must be released when it is replaced or dropped.
 */
import { useState } from 'react';
import { usePermission } from '#features/auth/use-permission.ts';
import { refreshQueries, useCloudQuery } from '#features/shared/use-cloud-query.ts';
import { useSettled } from '#features/shared/use-settled.ts';
import { newSyncUuid } from '#lib/ids.ts';
import { changedFields, errorMessage } from '#lib/values.ts';
import { ensureCameraPermissionWithRecovery } from '#platform/capabilities/permissions.ts';
import { pickImageFromCamera, pickImageFromGallery } from '#platform/capabilities/pickers.ts';
import { cropImage, type PictureArea } from '#platform/images/crop-image.ts';
import { DEFAULT_TARGET_MAX_FILE_SIZE_KB, ImageTooLargeError } from '#platform/images/prepare-image.ts';
import {
  clampGalleryColumns,
  galleryColumnRange,
  loadGalleryColumns,
  saveGalleryColumns,
} from '#services/catalog/gallery-columns.ts';
import {
  addPictureToLibrary,
  deleteBusinessMedia,
  MEDIA_PAGE_SIZE,
  type MediaAsset,
  slugifyMediaName,
  updateBusinessMedia,
} from '#services/catalog/media-library.ts';
import { businessMediaQuery } from '#services/catalog/queries.ts';
import { confirm, showInfo, showSuccessToast, useAction, useResponsive } from '#ui/index.ts';

export interface NameDraft {
  name: string;
  slug: string;
  /**
   * True once the slug was typed by hand or came from a stored picture; the name then no longer
   * decides it.
   */
  slugTouched: boolean;
}

const NO_NAME: NameDraft = { name: '', slug: '', slugTouched: false };

/** Null once the person has been told what is missing. */
function namesOf(draft: NameDraft): { name: string; slug: string } | null {
  const name = draft.name.trim();
  // An untouched slug is made afresh from the trimmed name. One that was emptied by hand counts as
  // touched, so it stops the save with a message instead of being filled in.
  const slug = (draft.slugTouched ? draft.slug : slugifyMediaName(name)).trim();
  if (name && slug) return { name, slug: slugifyMediaName(slug) };
  if (name) showInfo('Slug needed', 'Enter a URL-safe slug for this image.');
  else showInfo('Name needed', 'Give this image a short name.');
  return null;
}

/**
 * Turns a failed write into a log entry and a message. The steps after the failing one do not run,
 * so a dialog that is cleared after the cloud call stays open with its draft for another try.
 */
const useWrite = <Args extends unknown[]>(step: string, fallback: string, write: (...args: Args) => Promise<void>) =>
  useAction((...args: Args) =>
    write(...args).catch((error) => {
      console.error(`[ProductMediaGallery] ${step} failed`, error);
      if (!(error instanceof ImageTooLargeError)) return showInfo('Error', errorMessage(error, fallback));
      const cap = DEFAULT_TARGET_MAX_FILE_SIZE_KB;
      showInfo('Image Too Large', `Please upload a smaller photo. Maximum allowed size is ${cap}KB.`);
    }),
  );

function useColumns() {
  const wide = !useResponsive().isMobile;
  // Undefined until someone chooses; until then the saved count for the present width is used. The
  // choice is kept unclamped and fitted on reading, so a narrow screen does not lose what was
  // chosen on a wide one.
  const [chosen, setChosen] = useState<number>();
  return {
    ...galleryColumnRange(wide),
    count: chosen === undefined ? loadGalleryColumns(wide) : clampGalleryColumns(chosen, wide),
    set(count: number) {
      setChosen(count);
      saveGalleryColumns(count);
    },
  };
}

export function useProductMediaGallery(merchantId: string, storeId: string | null) {
  const { can } = usePermission(storeId);
  const [search, setSearch] = useState('');
  const q = useSettled(search);
  // The cursors of the pages turned so far. They hold for one filter only.
  const [turned, setTurned] = useState({ of: '', cursors: [] as string[] });
  // Comparing the terms drops old cursors in the very render where the search changes. Clearing
  // them in an effect would first send the new search with an old cursor.
  const cursors = turned.of === q ? turned.cursors : [];
  const turnTo = (next: string[]) => setTurned({ of: q, cursors: next });
  // On page three `cursors` holds two entries and the second is sent; on page one it is empty, and
  // the cursor is undefined.
  const filter = { merchantId, storeId, q, limit: MEDIA_PAGE_SIZE, cursor: cursors.at(-1) };
  const media = useCloudQuery(businessMediaQuery, filter);
  const nextCursor = media.data?.next_cursor;

  const [captureDraft, setCaptureDraft] = useState<{ id: string; uri: string } | null>(null);
  const [nameDraft, setNameDraft] = useState(NO_NAME);
  const [showCropModal, setShowCropModal] = useState(false);
  const [menuAsset, setMenuAsset] = useState<MediaAsset | null>(null);
  const [renameAsset, setRenameAsset] = useState<MediaAsset | null>(null);
  const [renameDraft, setRenameDraft] = useState(NO_NAME);

  // Swaps or, with null, drops the held picture, and releases the old object URL. The id survives
  // a crop and a failed save, so another try sends the same one.
  function hold(uri: string | null) {
    if (captureDraft) URL.revokeObjectURL(captureDraft.uri);
    setCaptureDraft(uri ? { id: captureDraft?.id ?? newSyncUuid(), uri } : null);
  }

  async function capture(source: 'camera' | 'files') {
    try {
      // Only the camera needs permission; a refusal leaves the present draft as it was.
      if (source === 'camera' && !(await ensureCameraPermissionWithRecovery())) return;
      hold(await (source === 'camera' ? pickImageFromCamera() : pickImageFromGallery()));
      setNameDraft(NO_NAME);
    } catch (error) {
      showInfo('Error', errorMessage(error, 'Unable to capture or select that photo.'));
    }
  }

  const crop = useWrite('crop', 'Could not crop that picture.', async (area: PictureArea) => {
    // The argument is awaited before `hold` runs, so the old URL is still valid while the crop
    // reads it. If the crop fails, the uncropped picture stays.
    if (captureDraft) hold(await cropImage(captureDraft.uri, () => area));
    setShowCropModal(false);
  });

  const saveCapture = useWrite('save capture', 'Failed to save image.', async () => {
    const names = captureDraft && namesOf(nameDraft);
    if (!names) return;
    await addPictureToLibrary(merchantId, { ...names, ...captureDraft }, storeId);
    // The newest picture stands first on the first page.
    setSearch('');
    // Needed beside the cleared search: if that was empty already, the term does not change and
    // the cursors would still count.
    turnTo([]);
    hold(null);
    showInfo('Saved', 'Image added to your gallery.');
    await refreshQueries(businessMediaQuery);
  });

  const saveRename = useWrite('rename', 'Failed to rename image.', async () => {
    const names = renameAsset && namesOf(renameDraft);
    if (!names) return;
    const { name, slug } = renameAsset;
    // A stored slug of null is read as '', just as the rename draft began, so both sides of the
    // comparison hold strings.
    await updateBusinessMedia(merchantId, renameAsset.id, changedFields({ name, slug: slug ?? '' }, names), storeId);
    await refreshQueries(businessMediaQuery);
    // Cleared after the refresh, so the sheet stays up until the list has been asked for again.
    setRenameAsset(null);
  });

  const remove = useWrite('delete', 'Failed to delete image.', async (asset: MediaAsset) => {
    // The menu goes first, so that the question does not open on top of it.
    setMenuAsset(null);
    const choice = { confirmText: 'Delete', destructive: true };
    if (!(await confirm('Delete this image?', `“${asset.name}” leaves the gallery for good.`, choice))) return;
    await deleteBusinessMedia(merchantId, asset.id, storeId);
    // Removing the only picture on a page would leave that page empty. With two cursors, page
    // three, one is dropped and page two shows; on page one there is none to drop.
    if (media.data?.items.length === 1) turnTo(cursors.slice(0, -1));
    showSuccessToast('Image deleted');
    await refreshQueries(businessMediaQuery);
  });

  return {
    media,
    search,
    setSearch,
    capture,
    isFiltered: q !== '',
    columns: useColumns(),
    canCreate: can('product_media', 'create'),
    openMenu: setMenuAsset,
    pager: {
      page: cursors.length + 1,
      previous: cursors.length > 0 ? () => turnTo(cursors.slice(0, -1)) : undefined,
      next: nextCursor ? () => turnTo([...cursors, nextCursor]) : undefined,
    },
    modals: {
      captureDraft,
      nameDraft,
      renameAsset,
      renameDraft,
      menuAsset,
      showCropModal,
      savingCapture: saveCapture.busy,
      savingRename: saveRename.busy,
      croppingCapture: crop.busy,
      canUpdate: can('product_media', 'update'),
      canDelete: can('product_media', 'delete'),
      onCloseCapture: () => hold(null),
      onNameDraftChange: setNameDraft,
      onSaveCapture: saveCapture.run,
      onCloseRename: () => setRenameAsset(null),
      onRenameDraftChange: setRenameDraft,
      onSaveRename: saveRename.run,
      onCloseMenu: () => setMenuAsset(null),
      onRename(asset: MediaAsset) {
        setMenuAsset(null);
        // The stored slug counts as touched, so a new name does not change it unless someone edits
        // it too.
        setRenameDraft({ name: asset.name, slug: asset.slug ?? '', slugTouched: true });
        setRenameAsset(asset);
      },
      onDelete: remove.run,
      onOpenCrop: () => setShowCropModal(true),
      onCloseCrop: () => setShowCropModal(false),
      onApplyCrop: crop.run,
    },
  };
}
