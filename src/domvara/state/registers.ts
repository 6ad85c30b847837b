import type { ChannelPassword, ChannelRecord, Role } from '@/domvara/state/records'
import { initialReplicated } from '@/domvara/state/register'

/** What the household's devices share. The record holds what screens need of it. */
export const registers = {
  channels: initialReplicated<readonly ChannelRecord[]>([]),
  passwords: initialReplicated<ReadonlyMap<string, ChannelPassword>>(new Map()),
  roles: initialReplicated<ReadonlyMap<string, Role>>(new Map()),
  domvaraName: initialReplicated({ name: '' }),
}
