/*
 * Shows the font presets as cards in a sheet, with a sample in the face of each. A choice is
 * written to the store at once and marks its card from there, while the sheet stays open until it
 * is closed.
 */
import { useEffect, useId } from 'react';
import { FONT_PRESETS } from '#lib/font-presets.ts';
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import { ensureFontPreviewsLoaded, getFontPresetSampleFamily, Sheet, Text } from '#ui/index.ts';
import { PresetCard } from './preset-card.tsx';

export function FontSettingsModal({ visible, onClose }: { visible: boolean; onClose(): void }) {
  const { fontPreset, setFontPreset } = useAppSettingsStore();
  // One id shared by the cards makes them a single group, apart from other groups on the page.
  const group = useId();

  useEffect(() => {
    // The sheet is mounted while hidden too. Without this check the samples would load although
    // nobody had opened it.
    if (!visible) return;
    // Offline, a face that this device has never shown stands in the system's own.
    ensureFontPreviewsLoaded().catch((error) => console.warn('[Fonts] Could not load the samples:', error));
  }, [visible]);

  return (
    <Sheet visible={visible} onClose={onClose} title="Font" placement="page" width={560}>
      {FONT_PRESETS.map(({ id, label, recommendedFor, description, sampleText }) => (
        <PresetCard
          key={id}
          id={id}
          group={group}
          label={`${label} · ${recommendedFor}`}
          hint={description}
          isChosen={id === fontPreset}
          onChoose={() => setFontPreset(id)}
        >
          <Text variant="lg" weight="medium" style={{ fontFamily: getFontPresetSampleFamily(id) }}>
            {sampleText}
          </Text>
        </PresetCard>
      ))}
    </Sheet>
  );
}
