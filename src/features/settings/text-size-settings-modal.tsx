/*
 * Lets the user pick a text size preset for the device and adjust single sizes on top of it. Both
 * values live in the app settings store, which the modal and the fine tuning each read, so a step
 * made in one shows at once in the chosen card's preview. Whether the fine tuning is open is local
 * state.
 */
import { useId, useState } from 'react';
import {
  getTextSizePresetMeta,
  TEXT_SIZE_OVERRIDE_MAX,
  TEXT_SIZE_OVERRIDE_MIN,
  TEXT_SIZE_PRESETS,
  type TextSizeOverrides,
  type TextSizePresetId,
  TYPE_ROLES,
} from '#lib/text-size.ts';
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import {
  Button,
  cx,
  HelperText,
  Icon,
  LinkButton,
  Pressable,
  QuantityStepper,
  resolveUiDensity,
  reveal,
  Sheet,
  showSuccessToast,
  Text,
  textSizeScope,
} from '#ui/index.ts';
import { PresetCard } from './preset-card.tsx';
import styles from './text-size-settings-modal.module.css';

/**
 * Looked up by role, so each entry of `TYPE_ROLES` needs a label. The steppers take their names
 * from here too, and the test finds their buttons by them.
 */
const ROLE_LABELS = { sm: 'Small (labels)', md: 'Medium (body)', lg: 'Large (titles)', xl: 'Extra (prices)' };

/**
 * Counts keys, not values: a role stored as 0 would still count as adjusted.
 */
const hasAny = (overrides: TextSizeOverrides) => Object.keys(overrides).length > 0;

export function TextSizeSettingsModal({ visible, onClose }: { visible: boolean; onClose(): void }) {
  const { textSizePreset, textSizeOverrides, setTextSizePreset } = useAppSettingsStore();
  // Only the first render uses this value. The fine tuning starts open if sizes are already
  // adjusted, and later changes to the overrides neither open nor close it.
  const [tuning, setTuning] = useState(hasAny(textSizeOverrides));
  // Serves as the radios' shared name and as the prefix of their ids, so the cards exclude one
  // another and don't clash with a second modal.
  const group = useId();

  // Also runs for the preset already chosen, which is a way to drop the single adjustments and
  // keep the preset.
  function choose(preset: TextSizePresetId) {
    setTextSizePreset(preset);
    setTuning(false);
    showSuccessToast(`Text size: ${getTextSizePresetMeta(preset).label}`);
  }

  return (
    <Sheet visible={visible} onClose={onClose} title="Text Size" placement="page" width={560}>
      <Text as="p" tone="muted">
        Choose a size for this device — bigger for easier reading, Compact to see more.
      </Text>
      {TEXT_SIZE_PRESETS.map(({ id, label, hint }) => {
        // The adjustments show in the chosen card alone. The others show their preset plain, as a
        // press would give it.
        const isChosen = id === textSizePreset;
        return (
          <PresetCard
            key={id}
            id={id}
            group={group}
            label={label}
            hint={hint}
            isChosen={isChosen}
            onChoose={() => choose(id)}
          >
            <Preview preset={id} overrides={isChosen ? textSizeOverrides : undefined} />
          </PresetCard>
        );
      })}
      <Pressable className={styles.row} aria-expanded={tuning} onPress={() => setTuning(!tuning)}>
        <Text weight="semiBold">Adjust each size</Text>
        <Icon name={tuning ? 'chevron-up' : 'chevron-down'} size={18} />
      </Pressable>
      {tuning && <FineTuning />}
    </Sheet>
  );
}

/**
 * `inert` keeps the sample button from taking focus or clicks.
 */
function Preview({ preset, overrides }: { preset: TextSizePresetId; overrides?: TextSizeOverrides }) {
  // Density follows the preset alone: overrides change neither the title's line limit nor whether
  // the price is stacked.
  const { listTitleNumberOfLines, stackTitleAndPrice } = resolveUiDensity(preset);
  return (
    <div inert className={styles.preview} {...textSizeScope(preset, overrides)}>
      <div className={cx(styles.product, stackTitleAndPrice && styles.stacked)}>
        <Text variant="lg" weight="bold" lines={listTitleNumberOfLines}>
          Bottled Water (500ml)
        </Text>
        <Text variant="lg" weight="semiBold" numeric>
          ₵32.00
        </Text>
      </div>
      <Text variant="sm" weight="medium" tone="muted" uppercase>
        Active
      </Text>
      <HelperText>Tap a row for full product page</HelperText>
      <Button title="Add to cart" />
    </div>
  );
}

/**
 * A role without an override counts as step 0, the preset's own size. Steps read as "+2", "0" or
 * "-1".
 */
function FineTuning() {
  const { textSizeOverrides, setTextSizeOverride, clearTextSizeOverrides } = useAppSettingsStore();
  return (
    <div ref={reveal} className={styles.tuning}>
      <Text as="p" variant="sm" tone="muted">
        Fine-tune the four sizes for the current preset (±2). Choosing a preset above resets these.
      </Text>
      {TYPE_ROLES.map((role) => (
        <div key={role} className={styles.row}>
          <Text weight="medium">{ROLE_LABELS[role]}</Text>
          <QuantityStepper
            name={ROLE_LABELS[role]}
            value={textSizeOverrides[role] ?? 0}
            min={TEXT_SIZE_OVERRIDE_MIN}
            max={TEXT_SIZE_OVERRIDE_MAX}
            format={(step) => (step > 0 ? `+${step}` : String(step))}
            onChange={(step) => setTextSizeOverride(role, step)}
          />
        </div>
      ))}
      {hasAny(textSizeOverrides) && <LinkButton onPress={clearTextSizeOverrides}>Reset individual sizes</LinkButton>}
    </div>
  );
}
