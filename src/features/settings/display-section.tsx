import { useState } from 'react';
import { FONT_PRESETS, getFontPresetMeta } from '#lib/font-presets.ts';
import { getTextSizePresetMeta } from '#lib/text-size.ts';
import { isCustomerDisplaySupported } from '#services/till/customer-display.ts';
import { useAppSettingsStore } from '#stores/app-settings-store.ts';
import { Button, Card, Row, Section, SelectField, Stack, Switch, Text, useThemeStore } from '#ui/index.ts';
import { CustomerDisplaySwitch } from './customer-display-switch.tsx';
import { TextSizeSettingsModal } from './text-size-settings-modal.tsx';

const FONTS = FONT_PRESETS.map(({ id, label, recommendedFor }) => ({ id, label: `${label} · ${recommendedFor}` }));

export function DisplaySection() {
  const settings = useAppSettingsStore();
  const { mode, toggleTheme } = useThemeStore();
  const [sizing, setSizing] = useState(false);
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
              onPress={() => setSizing(true)}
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
          <SelectField
            label="Font"
            hint={getFontPresetMeta(settings.fontPreset).description}
            options={FONTS}
            value={settings.fontPreset}
            onChange={settings.setFontPreset}
          />
        </Stack>
      </Card>
      <TextSizeSettingsModal visible={sizing} onClose={() => setSizing(false)} />
    </Section>
  );
}
