import type { UnknownRecord } from '../../shared/records.ts'
import type { Result } from '../../shared/results.ts'
import { oneRecord, positional } from './request.ts'

type Answer = Result & UnknownRecord

export const livePresetRequests = {
  officialPackageImport: oneRecord<UnknownRecord, Answer>(),
  officialPackageExport: oneRecord<UnknownRecord, Answer>(),
  officialPackageList: positional<[], Answer>(),
  officialPackageClear: positional<[], Answer>(),
  officialStorageInfo: positional<[], Answer>(),
  officialStorageChoose: oneRecord<UnknownRecord, Answer>(),
  officialRemoteCatalog: oneRecord<UnknownRecord, Answer>(),
  officialRemoteSync: oneRecord<UnknownRecord, Answer>(),
  officialRemotePrune: oneRecord<UnknownRecord, Answer>(),
  officialRemotePackageDownload: oneRecord<UnknownRecord, Answer>(),
  officialLivePresetList: positional<[], Answer>(),
  officialLivePresetDetail: oneRecord<UnknownRecord, Answer>(),
  officialLivePresetWorkflow: oneRecord<UnknownRecord, Answer>(),
}
