import { Card } from '@/look/controls/Card'
import { CallRows } from '@/settings/sections/CallRows'
import { CrashRow } from '@/settings/sections/CrashRow'
import { OmemoCheckRow } from '@/settings/sections/OmemoCheckRow'
import { RadarRows } from '@/settings/sections/RadarRows'
import { SelfCheckRows } from '@/settings/sections/SelfCheckRows'
import { InstallRow } from '@/settings/install/InstallRow'
import { VersionRow } from '@/settings/sections/VersionRow'

/** Which version runs, and what is wrong with it. */
export const DiagnosticsSection = () => (
  <>
    <Card title="Версия">
      <VersionRow />
      <InstallRow />
    </Card>
    <Card title="Диагностика">
      <SelfCheckRows />
      <RadarRows />
      <CrashRow />
      <CallRows />
      <OmemoCheckRow />
    </Card>
  </>
)
