/*
 * Lets the user choose a square part of a picture by dragging and zooming. The cropper reports the
 * chosen area after each change, and the latest one is kept until "Apply crop" hands it to
 * `onCrop`. No picture is cut here: the owner does that and sets `busy` meanwhile.
 */
import { useState } from 'react';
import Cropper from 'react-easy-crop';
import type { PictureArea } from '#platform/images/crop-image.ts';
import { Button, Sheet, Slider, Stack, Text } from '#ui/index.ts';
import styles from './media.module.css';

/**
 * At 1 the picture just fits the stage; below that it shrinks, which leaves room around it.
 */
const [MIN_ZOOM, MAX_ZOOM] = [0.5, 6];

interface ImageCropProps {
  imageUri: string;
  busy: boolean;
  onCancel(): void;
  onCrop(area: PictureArea): void;
}

/**
 * Offset, zoom and area are set up once per mount, so a different picture starts centred only if
 * the component is mounted anew.
 */
export default function ImageCropModal({ imageUri, busy, onCancel, onCrop }: ImageCropProps) {
  const [offset, setOffset] = useState({ x: 0, y: 0 });
  // Written by both the slider and the cropper's own gestures, which keeps the two in step.
  const [zoom, setZoom] = useState(1);
  // Undefined until the cropper's first report, and "Apply crop" stays disabled until then. It
  // takes the report's second argument, in pixels of the picture, and ignores the first, which is
  // in percent.
  const [area, setArea] = useState<PictureArea>();
  return (
    <Sheet
      visible
      title="Crop image"
      width={520}
      busy={busy}
      onClose={onCancel}
      footer={
        <>
          <Button variant="secondary" title="Cancel" disabled={busy} onPress={onCancel} />
          <Button title="Apply crop" disabled={!area} loading={busy} onPress={() => area && onCrop(area)} />
        </>
      }
    >
      <Stack>
        <div className={styles.stage}>
          <Cropper
            image={imageUri}
            aspect={1}
            crop={offset}
            zoom={zoom}
            minZoom={MIN_ZOOM}
            maxZoom={MAX_ZOOM}
            // A picture smaller than the window cannot cover it: it gets a white margin.
            restrictPosition={zoom >= 1}
            style={{ cropAreaStyle: { borderWidth: 2 } }}
            onCropChange={setOffset}
            onZoomChange={setZoom}
            onCropAreaChange={(_share, pixels) => setArea(pixels)}
          />
        </div>
        <Slider label="Zoom" min={MIN_ZOOM} max={MAX_ZOOM} step={0.1} value={zoom} onChange={setZoom} />
        <Text variant="sm" tone="muted">
          Drag to move the picture. Pinch or scroll to zoom.
        </Text>
      </Stack>
    </Sheet>
  );
}
