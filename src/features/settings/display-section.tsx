/*
 * Gathers the settings for how this device displays the app. The values come from the settings
 * store and the theme store, and the switches write straight back to them. Text size and font open
 * a modal instead, and their buttons show the label of the stored preset, so a new choice appears
 * there once the store has it.
 */
import { useState } from 'react';
import { getFontPresetMeta } from '#lib/font-presets.ts';
import { getTextSizePresetMeta } from '#lib/text-size.ts';
import { isCustomerDisplaySupported } from '#services/till/customer-display.ts';
import { useAppSettingsStore } from '#state/app-settings-store.ts';
import { Button, Card, Row, Section, Stack, Switch, Text, useThemeStore } from '#ui/index.ts';
import { CustomerDisplaySwitch } from './customer-display-switch.tsx';
import { FontSettingsModal } from './font-settings-modal.tsx';
import { TextSizeSettingsModal } from './text-size-settings-modal.tsx';

export function DisplaySection() {
  const settings = useAppSettingsStore();
  const { mode, toggleTheme } = useThemeStore();
  // One value instead of two flags, so the two modals cannot be open together. Null means that
  // neither is.
  const [open, setOpen] = useState<'size' | 'font' | null>(null);
  // Both modals stay mounted and are told by `visible` when to show, which the font modal uses to
  // start loading its samples. The two buttons need their `aria-label`, because their title names
  // the current value and not what they change. The switch for the second screen is left out where
  // the device does not support one.
  return (
    <Section title="Display" hint="For this device, whoever signs in">
      <Card>
        <Stack gap="lg">
          <Row justify="space-between">
            <Text weight="semiBold">Text size</Text>
            <Button
              variant="secondary"
              icon="text-outline"
              aria-label="Change text size"
              title={getTextSizePresetMeta(settings.textSizePreset).label}
              onPress={() => setOpen('size')}
            />
          </Row>
          <Row justify="space-between">
            <Text weight="semiBold">Font</Text>
            <Button
              variant="secondary"
              icon="text-outline"
              aria-label="Change font"
              title={getFontPresetMeta(settings.fontPreset).shortLabel}
              onPress={() => setOpen('font')}
            />
          </Row>
          <Switch label="Dark mode" checked={mode === 'dark'} onChange={toggleTheme} />
          <Switch
            label="Phone layout"
            hint="One pane and the floating bar, also on a wide screen"
            checked={settings.forceMobileMode}
            onChange={settings.setForceMobileMode}
          />
          {isCustomerDisplaySupported() && <CustomerDisplaySwitch />}
        </Stack>
      </Card>
      <TextSizeSettingsModal visible={open === 'size'} onClose={() => setOpen(null)} />
      <FontSettingsModal visible={open === 'font'} onClose={() => setOpen(null)} />
    </Section>
  );
}
