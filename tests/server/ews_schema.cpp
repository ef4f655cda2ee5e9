#include "server/ews_schema.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <vector>

#include "server/text.h"

namespace server {
namespace {

// One line an element: its name ("parent>name" where it depends), attributes ("!" required, values after
// "="), then after "::" its children in their order ("?", "*", "+"; "|" between alternatives) or the type of
// its text ("#…"). "%name" inserts the line of that name.
constexpr std::string_view schema = R"(
m:FindFolder @Traversal!=Shallow|Deep|SoftDeleted :: m:FolderShape m:IndexedPageFolderView|m:FractionalPageFolderView? m:Restriction? m:ParentFolderIds
m:GetFolder :: m:FolderShape m:FolderIds
m:CreateFolder :: m:ParentFolderId m:Folders
m:UpdateFolder :: m:FolderChanges
m:FolderChanges :: t:FolderChange+
t:FolderChange :: t:FolderId|t:DistinguishedFolderId t:FolderChange>t:Updates
t:FolderChange>t:Updates :: t:SetFolderField+
t:SetFolderField :: t:FieldURI t:Folder|t:TasksFolder|t:ContactsFolder|t:CalendarFolder
m:MoveFolder :: m:ToFolderId m:FolderIds
m:DeleteFolder @DeleteType!=HardDelete|SoftDelete|MoveToDeletedItems :: m:FolderIds
m:EmptyFolder @DeleteType!=HardDelete|SoftDelete|MoveToDeletedItems @DeleteSubFolders!=#bool :: m:FolderIds
m:FindItem @Traversal!=Shallow|SoftDeleted|Associated :: m:ItemShape m:IndexedPageItemView|m:FractionalPageItemView|m:CalendarView|m:ContactsView? m:Restriction? m:SortOrder? m:ParentFolderIds m:QueryString?
m:GetItem :: m:ItemShape m:ItemIds
m:CreateItem @MessageDisposition=SaveOnly|SendOnly|SendAndSaveCopy @SendMeetingInvitations=SendToNone|SendOnlyToAll|SendToAllAndSaveCopy :: m:SavedItemFolderId? m:Items
m:UpdateItem @ConflictResolution!=NeverOverwrite|AutoResolve|AlwaysOverwrite @MessageDisposition=SaveOnly|SendOnly|SendAndSaveCopy @SendMeetingInvitationsOrCancellations=SendToNone|SendOnlyToAll|SendOnlyToChanged|SendToAllAndSaveCopy|SendToChangedAndSaveCopy @SuppressReadReceipts=#bool :: m:SavedItemFolderId? m:ItemChanges
m:MoveItem :: m:ToFolderId m:ItemIds m:ReturnNewItemIds?
m:CopyItem :: m:ToFolderId m:ItemIds m:ReturnNewItemIds?
m:DeleteItem @DeleteType!=HardDelete|SoftDelete|MoveToDeletedItems @SendMeetingCancellations=SendToNone|SendOnlyToAll|SendToAllAndSaveCopy @AffectedTaskOccurrences=AllOccurrences|SpecifiedOccurrenceOnly :: m:ItemIds
m:SendItem @SaveItemToFolder!=#bool :: m:ItemIds m:SavedItemFolderId?
m:GetAttachment :: m:AttachmentShape? m:AttachmentIds
m:CreateAttachment :: m:ParentItemId m:Attachments
m:ParentItemId @Id! @ChangeKey :: -
m:Attachments :: t:FileAttachment+
t:FileAttachment :: t:Name? t:ContentType? t:ContentId? t:ContentLocation? t:IsInline? t:Content?
t:ContentType :: #string
t:ContentId :: #string
t:ContentLocation :: #string
t:IsInline :: #bool
t:Content :: #base64
m:SyncFolderItems :: m:ItemShape m:SyncFolderId m:SyncState? m:Ignore? m:MaxChangesReturned m:SyncScope?
m:Subscribe :: m:PullSubscriptionRequest|m:StreamingSubscriptionRequest
m:Unsubscribe :: m:SubscriptionId
m:GetEvents :: m:SubscriptionId m:Watermark
m:GetStreamingEvents :: m:SubscriptionIds m:ConnectionTimeout
m:GetInboxRules :: m:MailboxSmtpAddress?
m:UpdateInboxRules :: m:MailboxSmtpAddress? m:RemoveOutlookRuleBlob? m:Operations
m:GetUserOofSettingsRequest :: m:GetUserOofSettingsRequest>t:Mailbox
m:SetUserOofSettingsRequest :: m:SetUserOofSettingsRequest>t:Mailbox t:UserOofSettings

m:FolderShape :: t:BaseShape t:AdditionalProperties?
m:ItemShape :: t:BaseShape t:IncludeMimeContent? t:BodyType? t:FilterHtmlContent? t:ConvertHtmlCodePageToUTF8? t:AdditionalProperties?
m:AttachmentShape :: t:IncludeMimeContent? t:BodyType? t:FilterHtmlContent? t:AdditionalProperties?
t:BaseShape :: #=IdOnly|Default|AllProperties
t:BodyType :: #=Best|HTML|Text
t:IncludeMimeContent :: #bool
t:FilterHtmlContent :: #bool
t:ConvertHtmlCodePageToUTF8 :: #bool
t:AdditionalProperties :: t:FieldURI|t:IndexedFieldURI|t:ExtendedFieldURI+
t:FieldURI @FieldURI!=#field :: -
t:IndexedFieldURI @FieldURI!=#indexed @FieldIndex! :: -
t:ExtendedFieldURI @DistinguishedPropertySetId=Meeting|Appointment|Common|PublicStrings|Address|InternetHeaders|CalendarAssistant|UnifiedMessaging|Task|Sharing @PropertySetId @PropertyTag @PropertyName @PropertyId @PropertyType!=#property :: -
m:IndexedPageFolderView @MaxEntriesReturned=#positive @Offset!=#int @BasePoint!=Beginning|End :: -
m:FractionalPageFolderView @MaxEntriesReturned=#positive @Numerator!=#int @Denominator!=#int :: -
m:IndexedPageItemView @MaxEntriesReturned=#positive @Offset!=#int @BasePoint!=Beginning|End :: -
m:FractionalPageItemView @MaxEntriesReturned=#positive @Numerator!=#int @Denominator!=#int :: -
m:CalendarView @MaxEntriesReturned=#positive @StartDate!=#time @EndDate!=#time :: -
m:ContactsView @MaxEntriesReturned=#positive @InitialName @FinalName :: -
m:SortOrder :: t:FieldOrder+
t:FieldOrder @Order!=Ascending|Descending :: t:FieldURI|t:IndexedFieldURI|t:ExtendedFieldURI
m:Restriction :: t:IsEqualTo|t:Or
t:Or :: t:IsEqualTo+
t:IsEqualTo :: t:FieldURI|t:IndexedFieldURI|t:ExtendedFieldURI t:FieldURIOrConstant
t:FieldURIOrConstant :: t:Constant
t:Constant @Value! :: -
m:QueryString :: #string

m:ParentFolderIds :: t:FolderId|t:DistinguishedFolderId+
m:FolderIds :: t:FolderId|t:DistinguishedFolderId+
m:ParentFolderId :: t:FolderId|t:DistinguishedFolderId
m:ToFolderId :: t:FolderId|t:DistinguishedFolderId
m:SavedItemFolderId :: t:FolderId|t:DistinguishedFolderId
m:SyncFolderId :: t:FolderId|t:DistinguishedFolderId
t:FolderId @Id! @ChangeKey :: -
t:DistinguishedFolderId @Id!=calendar|contacts|deleteditems|drafts|inbox|journal|notes|outbox|sentitems|tasks|msgfolderroot|publicfoldersroot|root|junkemail|searchfolders|voicemail|recoverableitemsroot|archiveroot|archivemsgfolderroot|archivedeleteditems @ChangeKey :: t:Mailbox?
m:ItemIds :: t:ItemId|t:OccurrenceItemId|t:RecurringMasterItemId+
t:ItemId @Id! @ChangeKey :: -
t:OccurrenceItemId @RecurringMasterId! @InstanceIndex!=#positive @ChangeKey :: -
t:RecurringMasterItemId @OccurrenceId! @ChangeKey :: -
m:AttachmentIds :: t:AttachmentId+
t:AttachmentId @Id! :: -
m:SyncState :: #string
m:Ignore :: t:ItemId*
m:MaxChangesReturned :: #page
m:SyncScope :: #=NormalItems|NormalAndAssociatedItems
m:ReturnNewItemIds :: #bool

m:Folders :: t:Folder|t:CalendarFolder|t:ContactsFolder|t:TasksFolder+
t:Folder :: %folder
t:CalendarFolder :: %folder
t:ContactsFolder :: %folder
t:TasksFolder :: %folder
%folder t:FolderClass? t:DisplayName? t:ExtendedProperty*
t:FolderClass :: #string
t:DisplayName :: #string

m:Items :: t:Message|t:CalendarItem|t:Contact|t:Task|t:AcceptItem|t:TentativelyAcceptItem|t:DeclineItem|t:PostItem+
m:ItemChanges :: t:ItemChange+
t:ItemChange :: t:ItemId|t:OccurrenceItemId|t:RecurringMasterItemId t:Updates
t:Updates :: t:SetItemField|t:DeleteItemField+
t:SetItemField :: t:FieldURI|t:IndexedFieldURI|t:ExtendedFieldURI t:Message|t:CalendarItem|t:Contact|t:Task|t:PostItem
t:DeleteItemField :: t:FieldURI|t:IndexedFieldURI|t:ExtendedFieldURI
%item t:MimeContent? t:ItemClass? t:Subject? t:Sensitivity? t:Body? t:Categories? t:Importance? t:ReminderDueBy? t:ReminderIsSet? t:ReminderMinutesBeforeStart? t:ExtendedProperty* t:Culture?
t:Message :: %item t:Sender? t:ToRecipients? t:CcRecipients? t:BccRecipients? t:IsReadReceiptRequested? t:IsDeliveryReceiptRequested? t:From? t:IsRead? t:References? t:ReplyTo?
t:PostItem :: %item t:IsRead?
t:CalendarItem :: %item t:UID? t:Start? t:End? t:IsAllDayEvent? t:LegacyFreeBusyStatus? t:Location? t:IsResponseRequested? t:RequiredAttendees? t:OptionalAttendees? t:Resources? t:Recurrence? t:StartTimeZone? t:EndTimeZone? t:AllowNewTimeProposal?
t:Contact :: %item t:FileAs? t:FileAsMapping? t:DisplayName? t:GivenName? t:Initials? t:MiddleName? t:Nickname? t:CompanyName? t:EmailAddresses? t:PhysicalAddresses? t:PhoneNumbers? t:Birthday? t:Department? t:JobTitle? t:OfficeLocation? t:Surname?
t:Task :: %item t:DueDate? t:PercentComplete? t:StartDate? t:Status?
t:AcceptItem :: %answer
t:TentativelyAcceptItem :: %answer
t:DeclineItem :: %answer
%answer t:ItemClass? t:Sensitivity? t:Body? t:ToRecipients? t:CcRecipients? t:BccRecipients? t:ReferenceItemId
t:ReferenceItemId @Id! @ChangeKey :: -

t:MimeContent @CharacterSet :: #base64
t:ItemClass :: #string
t:Subject :: #string
t:Sensitivity :: #=Normal|Personal|Private|Confidential
t:Body @BodyType!=HTML|Text @IsTruncated :: #string
t:Categories :: t:String*
t:String :: #string
t:Importance :: #=Low|Normal|High
t:ReminderDueBy :: #time
t:ReminderIsSet :: #bool
t:ReminderMinutesBeforeStart :: #string
t:ExtendedProperty :: t:ExtendedFieldURI t:Value
t:Value :: #string
t:Culture :: #string
t:Sender :: t:Mailbox
t:From :: t:Mailbox
t:ToRecipients :: t:Mailbox*
t:CcRecipients :: t:Mailbox*
t:BccRecipients :: t:Mailbox*
t:ReplyTo :: t:Mailbox*
t:Mailbox :: t:Name? t:EmailAddress? t:RoutingType? t:MailboxType? t:ItemId?
t:DistinguishedFolderId>t:Mailbox :: t:Name? t:EmailAddress? t:RoutingType?
t:Name :: #string
t:EmailAddress :: #string
t:RoutingType :: #string
t:MailboxType :: #string
t:IsReadReceiptRequested :: #bool
t:IsDeliveryReceiptRequested :: #bool
t:IsRead :: #bool
t:References :: #string

t:UID :: #string
t:Start :: #time
t:End :: #time
t:IsAllDayEvent :: #bool
t:LegacyFreeBusyStatus :: #=Free|Tentative|Busy|OOF|NoData
t:Location :: #string
t:IsResponseRequested :: #bool
t:AllowNewTimeProposal :: #bool
t:RequiredAttendees :: t:Attendee+
t:OptionalAttendees :: t:Attendee+
t:Resources :: t:Attendee+
t:Attendee :: t:Mailbox t:ResponseType? t:LastResponseTime?
t:ResponseType :: #string
t:StartTimeZone @Id! @Name :: -
t:EndTimeZone @Id! @Name :: -
t:Recurrence :: t:RelativeYearlyRecurrence|t:AbsoluteYearlyRecurrence|t:RelativeMonthlyRecurrence|t:AbsoluteMonthlyRecurrence|t:WeeklyRecurrence|t:DailyRecurrence t:NoEndRecurrence|t:EndDateRecurrence|t:NumberedRecurrence
t:RelativeYearlyRecurrence :: t:DaysOfWeek t:DayOfWeekIndex t:Month
t:AbsoluteYearlyRecurrence :: t:DayOfMonth t:Month
t:RelativeMonthlyRecurrence :: t:Interval t:DaysOfWeek t:DayOfWeekIndex
t:AbsoluteMonthlyRecurrence :: t:Interval t:DayOfMonth
t:WeeklyRecurrence :: t:Interval t:DaysOfWeek t:FirstDayOfWeek?
t:DailyRecurrence :: t:Interval
t:NoEndRecurrence :: t:StartDate
t:EndDateRecurrence :: t:StartDate t:EndDate
t:NumberedRecurrence :: t:StartDate t:NumberOfOccurrences
t:Interval :: #positive
t:DayOfMonth :: #positive
t:NumberOfOccurrences :: #positive
t:DaysOfWeek :: #days
t:FirstDayOfWeek :: #days
t:DayOfWeekIndex :: #=First|Second|Third|Fourth|Last
t:Month :: #=January|February|March|April|May|June|July|August|September|October|November|December
t:StartDate :: #date
t:EndDate :: #date
t:Task>t:StartDate :: #time

t:FileAs :: #string
t:FileAsMapping :: #string
t:GivenName :: #string
t:Initials :: #string
t:MiddleName :: #string
t:Nickname :: #string
t:CompanyName :: #string
t:EmailAddresses :: t:EmailAddresses>t:Entry+
t:EmailAddresses>t:Entry @Key!=EmailAddress1|EmailAddress2|EmailAddress3 @Name @RoutingType @MailboxType :: #string
t:PhysicalAddresses :: t:PhysicalAddresses>t:Entry+
t:PhysicalAddresses>t:Entry @Key!=Business|Home|Other :: t:Street? t:City? t:State? t:CountryOrRegion? t:PostalCode?
t:Street :: #string
t:City :: #string
t:State :: #string
t:CountryOrRegion :: #string
t:PostalCode :: #string
t:PhoneNumbers :: t:PhoneNumbers>t:Entry+
t:PhoneNumbers>t:Entry @Key!=AssistantPhone|BusinessFax|BusinessPhone|BusinessPhone2|Callback|CarPhone|CompanyMainPhone|HomeFax|HomePhone|HomePhone2|Isdn|MobilePhone|OtherFax|OtherTelephone|Pager|PrimaryPhone|RadioPhone|Telex|TtyTddPhone :: #string
t:Birthday :: #time
t:Department :: #string
t:JobTitle :: #string
t:OfficeLocation :: #string
t:Surname :: #string

t:DueDate :: #time
t:PercentComplete :: #string
t:Status :: #=NotStarted|InProgress|Completed|WaitingOnOthers|Deferred

m:PullSubscriptionRequest @SubscribeToAllFolders=#bool :: t:FolderIds? t:EventTypes t:Watermark? t:Timeout
m:StreamingSubscriptionRequest @SubscribeToAllFolders=#bool :: t:FolderIds? t:EventTypes
t:FolderIds :: t:FolderId|t:DistinguishedFolderId+
t:EventTypes :: t:EventType+
t:EventType :: #=CopiedEvent|CreatedEvent|DeletedEvent|ModifiedEvent|MovedEvent|NewMailEvent|FreeBusyChangedEvent
t:Watermark :: #string
t:Timeout :: #positive
m:SubscriptionId :: #string
m:Watermark :: #string
m:SubscriptionIds :: t:SubscriptionId+
t:SubscriptionId :: #string
m:ConnectionTimeout :: #halfhour

m:MailboxSmtpAddress :: #string
m:RemoveOutlookRuleBlob :: #bool
m:Operations :: t:CreateRuleOperation|t:DeleteRuleOperation|t:SetRuleOperation+
t:CreateRuleOperation :: t:Rule
t:SetRuleOperation :: t:Rule
t:DeleteRuleOperation :: t:RuleId
t:Rule :: t:RuleId? t:DisplayName t:Priority t:IsEnabled t:IsNotSupported? t:IsInError? t:Conditions? t:Exceptions? t:Actions?
t:RuleId :: #string
t:Priority :: #positive
t:IsEnabled :: #bool
t:Conditions :: t:ContainsSubjectStrings? t:FromAddresses?
t:ContainsSubjectStrings :: t:String+
t:FromAddresses :: t:Address+
t:Address :: t:Name? t:EmailAddress? t:RoutingType? t:MailboxType? t:ItemId?
t:Actions :: t:AssignCategories? t:Delete? t:MarkAsRead? t:MoveToFolder? t:StopProcessingRules?
t:AssignCategories :: t:String+
t:Delete :: #bool
t:MarkAsRead :: #bool
t:StopProcessingRules :: #bool
t:MoveToFolder :: t:FolderId|t:DistinguishedFolderId
m:GetUserOofSettingsRequest>t:Mailbox :: %oofbox
m:SetUserOofSettingsRequest>t:Mailbox :: %oofbox
%oofbox t:Name? t:Mailbox>t:Address t:RoutingType?
t:Mailbox>t:Address :: #string
t:UserOofSettings :: t:OofState t:ExternalAudience t:Duration? t:InternalReply? t:ExternalReply?
t:OofState :: #=Disabled|Enabled|Scheduled
t:ExternalAudience :: #=None|Known|All
t:Duration :: t:StartTime t:EndTime
t:StartTime :: #time
t:EndTime :: #time
t:InternalReply :: t:InternalReply>t:Message?
t:ExternalReply :: t:ExternalReply>t:Message?
t:InternalReply>t:Message :: #string
t:ExternalReply>t:Message :: #string
)";

// The property names that a request may use; others are refused as the schema's enumeration does.
constexpr std::string_view fields =
    " folder:FolderId folder:ParentFolderId folder:DisplayName folder:UnreadCount folder:TotalCount"
    " folder:ChildFolderCount folder:FolderClass folder:PermissionSet"
    " item:ItemId item:ParentFolderId item:ItemClass item:MimeContent item:Attachments item:Subject"
    " item:DateTimeReceived item:DateTimeSent item:DateTimeCreated item:Size item:Categories "
    "item:HasAttachments"
    " item:Importance item:Sensitivity item:Body item:LastModifiedTime item:ConversationId item:IsDraft"
    " item:ReminderIsSet item:ReminderDueBy item:ReminderMinutesBeforeStart"
    " message:From message:Sender message:ToRecipients message:CcRecipients message:BccRecipients "
    "message:IsRead"
    " message:InternetMessageId message:References message:ReplyTo"
    " meeting:AssociatedCalendarItemId meeting:ResponseType meetingRequest:MeetingRequestType"
    " calendar:Start calendar:End calendar:IsAllDayEvent calendar:Location calendar:Organizer"
    " calendar:RequiredAttendees calendar:OptionalAttendees calendar:Resources calendar:CalendarItemType "
    "calendar:UID"
    " calendar:MyResponseType calendar:IsMeeting calendar:IsCancelled calendar:IsRecurring "
    "calendar:Recurrence calendar:ModifiedOccurrences calendar:DeletedOccurrences"
    " calendar:StartTimeZone calendar:EndTimeZone calendar:LegacyFreeBusyStatus"
    " calendar:IsResponseRequested calendar:AllowNewTimeProposal"
    " contacts:FileAs contacts:DisplayName contacts:GivenName contacts:Surname contacts:CompanyName"
    " contacts:EmailAddresses contacts:PhoneNumbers contacts:PhysicalAddresses contacts:HasPicture"
    " contacts:JobTitle contacts:Department contacts:MiddleName contacts:Nickname contacts:Initials"
    " contacts:OfficeLocation contacts:Birthday"
    " task:DueDate task:Status task:StartDate task:PercentComplete task:IsComplete task:CompleteDate "
    "task:IsRecurring ";
constexpr std::string_view indexed_fields =
    " contacts:EmailAddress contacts:PhoneNumber contacts:PhysicalAddress:Street "
    "contacts:PhysicalAddress:City"
    " contacts:PhysicalAddress:State contacts:PhysicalAddress:CountryOrRegion "
    "contacts:PhysicalAddress:PostalCode"
    " item:InternetMessageHeader ";

struct Attribute {
  std::string name, type;
  bool required = false;
};
struct Particle {
  std::vector<std::string> names;
  char count = '1';  // or ?, *, +
};
struct Element {
  std::vector<Attribute> attributes;
  std::string text;  // type of the text; empty: children only
  std::vector<Particle> children;
};

const std::map<std::string, Element, std::less<>>& elements() {
  static const auto made = [] {
    std::map<std::string, std::string> inserted;
    std::map<std::string, Element, std::less<>> all;
    const auto lines = split(schema, '\n');
    for (const std::string& line : lines)
      if (line[0] == '%') inserted[line.substr(0, line.find(' '))] = line.substr(line.find(' ') + 1);
    for (const std::string& line : lines) {
      if (line[0] == '%') continue;
      const size_t colons = line.find(" ::");
      const auto head = split(std::string_view(line).substr(0, colons), ' ');
      Element element;
      for (size_t i = 1; i < head.size(); ++i) {
        const size_t equals = head[i].find('=');
        Attribute attribute{.name = head[i].substr(1, equals == std::string::npos ? equals : equals - 1),
                            .type = equals == std::string::npos ? "#string" : head[i].substr(equals + 1)};
        if (attribute.name.ends_with('!')) {
          attribute.required = true;
          attribute.name.pop_back();
        }
        element.attributes.push_back(std::move(attribute));
      }
      std::vector<std::string> content = split(std::string_view(line).substr(colons + 3), ' ');
      for (size_t i = 0; i < content.size(); ++i) {
        if (content[i][0] != '%') continue;
        const auto more = split(inserted.at(content[i]), ' ');
        content.erase(content.begin() + i);
        content.insert(content.begin() + i, more.begin(), more.end());
      }
      for (std::string& part : content) {
        if (part == "-") continue;
        if (part[0] == '#') {
          element.text = part[1] == '=' ? part.substr(2) : part;
          continue;
        }
        Particle particle;
        if (std::string_view("?*+").find(part.back()) != std::string_view::npos) {
          particle.count = part.back();
          part.pop_back();
        }
        for (const std::string& name : split(part, '|')) {
          const size_t context = name.find('>');
          particle.names.push_back(context == std::string::npos ? name : name.substr(context + 1));
        }
        element.children.push_back(std::move(particle));
      }
      all[head[0]] = std::move(element);
    }
    return all;
  }();
  return made;
}

bool fits(std::string_view value, std::string_view type) {
  const auto number = [&](long least, long most) {
    long parsed = 0;
    const auto [end, error] = std::from_chars(value.data(), value.data() + value.size(), parsed);
    return error == std::errc() && end == value.data() + value.size() && parsed >= least && parsed <= most;
  };
  if (type == "#string") return true;
  if (type == "#bool") return value == "true" || value == "false" || value == "1" || value == "0";
  if (type == "#int") return number(0, 1L << 31);
  if (type == "#positive") return number(1, 1L << 31);
  if (type == "#page") return number(1, 512);
  if (type == "#halfhour") return number(1, 30);
  if (type == "#time") return value.size() >= 19 && read_time(value);
  if (type == "#date")
    return value.size() >= 10 && value.find('T') == value.npos && read_time(value.substr(0, 10));
  if (type == "#base64") return base64_decoded(value).has_value();
  if (type == "#field") return fields.find(" " + std::string(value) + " ") != fields.npos;
  if (type == "#indexed") return indexed_fields.find(" " + std::string(value) + " ") != indexed_fields.npos;
  if (type == "#property")
    return fits(
        value, "Boolean|Integer|Short|Long|Double|String|StringArray|SystemTime|Binary|CLSID|Float|Currency");
  if (type == "#days") {
    const auto days = split(value, ' ');
    return !days.empty() && std::ranges::all_of(days, [](const std::string& day) {
      return fits(day, "Sunday|Monday|Tuesday|Wednesday|Thursday|Friday|Saturday|Day|Weekday|WeekendDay");
    });
  }
  return std::ranges::count(split(type, '|'), std::string(value)) > 0;
}

std::string invalid_child(const pugi::xml_node& parent, const std::string& child) {
  return "The element '" + qualified(parent) + "' has invalid child element '" + child + "'.";
}

}  // namespace

std::string qualified(const pugi::xml_node& node) {
  const std::string_view name = node.name();
  const size_t colon = name.find(':');
  const std::string attribute = colon == name.npos ? "xmlns" : "xmlns:" + std::string(name.substr(0, colon));
  std::string_view space;
  for (pugi::xml_node at = node; at && space.empty(); at = at.parent())
    space = at.attribute(attribute.c_str()).value();
  const char* prefix = space == "http://schemas.microsoft.com/exchange/services/2006/messages" ? "m:"
                       : space == "http://schemas.microsoft.com/exchange/services/2006/types"  ? "t:"
                       : space == "http://schemas.xmlsoap.org/soap/envelope/"                  ? "soap:"
                                                                                               : "?:";
  return prefix + std::string(colon == name.npos ? name : name.substr(colon + 1));
}

std::optional<std::string> schema_error(const pugi::xml_node& node) {
  const std::string name = qualified(node);
  const auto& all = elements();
  auto found = all.find(qualified(node.parent()) + ">" + name);
  if (found == all.end()) found = all.find(name);
  if (found == all.end()) return "The element '" + name + "' is not declared.";
  const Element& element = found->second;

  for (const Attribute& attribute : element.attributes) {
    const pugi::xml_attribute value = node.attribute(attribute.name.c_str());
    if (!value && attribute.required)
      return "The required attribute '" + attribute.name + "' is missing in '" + name + "'.";
    if (value && !fits(value.value(), attribute.type))
      return "The '" + attribute.name + "' attribute of '" + name + "' is invalid: '" + value.value() + "'.";
  }
  for (const pugi::xml_attribute& given : node.attributes()) {
    const std::string_view key = given.name();
    if (!key.starts_with("xmlns") && !std::ranges::count(element.attributes, key, &Attribute::name))
      return "The '" + std::string(key) + "' attribute of '" + name + "' is not declared.";
  }
  if (!element.text.empty()) {
    if (node.find_child([](const pugi::xml_node& child) { return child.type() == pugi::node_element; }))
      return "The element '" + name + "' cannot contain child elements.";
    if (!fits(node.text().get(), element.text))
      return "The '" + name + "' element is invalid: '" + std::string(node.text().get()).substr(0, 100) +
             "'.";
    return std::nullopt;
  }

  std::vector<std::pair<std::string, pugi::xml_node>> children;
  for (const pugi::xml_node& child : node.children()) {
    if (child.type() == pugi::node_element)
      children.emplace_back(qualified(child), child);
    else if (child.type() == pugi::node_pcdata && !trimmed(child.value()).empty())
      return "The element '" + name + "' cannot contain text.";
  }
  size_t at = 0;
  for (const Particle& particle : element.children) {
    const auto here = [&] {
      return at < children.size() && std::ranges::count(particle.names, children[at].first);
    };
    if (!here() && (particle.count == '1' || particle.count == '+'))
      return at < children.size()
                 ? invalid_child(node, children[at].first) + " Expected: '" + particle.names[0] + "'."
                 : "The element '" + name + "' has incomplete content. Expected: '" + particle.names[0] +
                       "'.";
    if (here()) ++at;
    if (particle.count == '*' || particle.count == '+')
      while (here()) ++at;
  }
  if (at < children.size()) return invalid_child(node, children[at].first);
  for (const auto& [child_name, child] : children)
    if (auto error = schema_error(child)) return error;
  return std::nullopt;
}

}  // namespace server
