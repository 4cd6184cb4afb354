import type { Phrases } from './phrases'

/** A traveller and what is measured. */
export const travellers: Phrases = {
  'Full Name': { fr: 'Nom complet', pt: 'Nome completo', zh: '姓名' },
  Gender: { fr: 'Genre', pt: 'Género', zh: '性别' },
  Male: { fr: 'Masculin', pt: 'Masculino', zh: '男' },
  Female: { fr: 'Féminin', pt: 'Feminino', zh: '女' },
  'Age (years) or Year of Birth': {
    fr: 'Âge (en années) ou année de naissance',
    pt: 'Idade (anos) ou ano de nascimento',
    zh: '年龄（岁）或出生年份',
  },
  Nationality: { fr: 'Nationalité', pt: 'Nacionalidade', zh: '国籍' },
  'Document Type': { fr: 'Type de document', pt: 'Tipo de documento', zh: '证件类型' },
  'Document Number': { fr: 'Numéro du document', pt: 'Número do documento', zh: '证件号码' },
  'Phone Number': { fr: 'Numéro de téléphone', pt: 'Número de telefone', zh: '电话号码' },
  'Destination District in Quelari': {
    fr: 'District de destination au Quelari',
    pt: 'Distrito de destino em Quelari',
    zh: '在奎拉里的目的地区县',
  },
  'Journey Origin Country': {
    fr: 'Pays de départ du voyage',
    pt: 'País de origem da viagem',
    zh: '行程出发国家',
  },
  'Mode of Transport': { fr: 'Mode de transport', pt: 'Meio de transporte', zh: '交通方式' },
  'Arrival Date/Time': { fr: 'Date et heure d’arrivée', pt: 'Data e hora de chegada', zh: '抵达日期和时间' },
  Temperature: { fr: 'Température', pt: 'Temperatura', zh: '体温' },
  Pulse: { fr: 'Pouls', pt: 'Pulso', zh: '脉搏' },
  'Blood Pressure': { fr: 'Tension artérielle', pt: 'Tensão arterial', zh: '血压' },
  'Oxygen Saturation': { fr: 'Saturation en oxygène', pt: 'Saturação de oxigénio', zh: '血氧饱和度' },
  'General Appearance': { fr: 'État général', pt: 'Estado geral', zh: '一般状况' },
  Anonymous: { fr: 'Anonyme', pt: 'Anónimo', zh: '匿名' },
  'Anonymous traveler': { fr: 'Voyageur anonyme', pt: 'Viajante anónimo', zh: '匿名旅客' },
  'Anonymous Traveler': { fr: 'Voyageur anonyme', pt: 'Viajante anónimo', zh: '匿名旅客' },
  '{gender} Traveler': { fr: 'Voyageur · {gender}', pt: 'Viajante · {gender}', zh: '旅客 · {gender}' },
  'Anonymous Case': { fr: 'Cas anonyme', pt: 'Caso anónimo', zh: '匿名病例' },
  Unknown: { fr: 'Inconnu', pt: 'Desconhecido', zh: '未知' },
}
